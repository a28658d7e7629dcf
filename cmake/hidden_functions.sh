#!/bin/sh
# hidden_functions.sh OBJECTS LIBRARY HEADERS: prints what the headers declare and the library has, but does not
# export. OBJECTS and HEADERS are folders. Declarations begin in the first column of a header.
export LC_ALL=C
work=$(mktemp -d) || exit 1
trap 'rm -r "$work"' EXIT

find "$1" -name '*.o' -exec nm -C --defined-only {} + | sed -n 's/^[0-9a-f]* T //p' | sort -u >"$work/made"
nm -DC --defined-only "$2" | sed 's/^[0-9a-f]* . //' | sort -u >"$work/exported"
# Without namespaces, which have small letters, a free function begins with its name, a member with its class.
comm -23 "$work/made" "$work/exported" | sed -E 's/^([a-z_]+::)*//; s/[^A-Za-z0-9_].*//' | sort -u >"$work/hidden"
find "$3" -name '*.h' -exec sed -nE \
    '/NYXSDK_API/d; s/^[A-Za-z][^(]*\<([A-Za-z0-9_]+)\(.*/\1/p; s/^(class|struct) ([A-Za-z0-9_]+)( .*)?$/\2/p' {} + |
    sort -u | comm -12 - "$work/hidden"
