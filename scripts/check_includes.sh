#!/usr/bin/env bash
# Some compilers bring <cstdint> along with other headers, some don't: who uses its types includes it,
# directly or by another of our headers. Prints the first line of each file that doesn't.
set -euo pipefail
cd "$(dirname "$0")/.."
files=('*.h' '*.cpp' '*.cc')
covered=$(git grep -l '^#include <cstdint>' -- "${files[@]}" | sort)
while more=$( (git grep -lF -f <(sed -n 's/.*\.h$/#include "&"/p' <<<"$covered") -- "${files[@]}" && cat <<<"$covered") | sort -u)
    [ "$more" != "$covered" ]; do
    covered=$more
done
! git grep -nE '\b(u?int(_fast|_least)?(8|16|32|64)|u?intptr|u?intmax)_t\b' -- "${files[@]}" |
    grep -vFf <(sed 's/$/:/' <<<"$covered") | sort -t: -u -k1,1 | sed 's/$/   <- needs <cstdint>/' | grep .
