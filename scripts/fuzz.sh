#!/usr/bin/env bash
# fuzz.sh TARGET [SECONDS [OPTION...]]: installs what fuzzing needs, builds, makes seeds and runs one fuzzer
# until it finds something; with "-fork=8 -ignore_crashes=1" it runs eight and goes on.
# Options go to libFuzzer.
# The corpus and what is found stay in build/fuzz/work. "build/fuzz/fuzz_PROGRAM FILE" repeats a finding; when
# it is mended, it goes as a small file, with the extension of its format, into tests/fuzz/findings.
set -euo pipefail
cd "$(dirname "$0")/.."
# Each target with its program. The first three are the forms of native files, of all versions.
declare -A programs=([binary]=nyx [ascii]=nyx [encrypted]=nyx [dae]=dae [dxf]=dxf [obj]=obj [vts]=vts [nyz]=nyz
    [tif]=tif [vts_toolkit]=vts_toolkit [field_file]=field_file [scenes]=scenes)
target=${1:?one of ${!programs[*]}}
program=fuzz_${programs[$target]:?the targets are ${!programs[*]}}
seconds=${2:-600}
more_packages="clang-19 libclang-rt-19-dev llvm-19"
. scripts/packages.sh

cmake --preset fuzz >/dev/null
cmake --build --preset fuzz --target "$program" fuzz_seeds

work=build/fuzz/work
TMPDIR=$(mktemp -d -p /dev/shm)
export TMPDIR
trap 'rm -rf "$TMPDIR"' EXIT
mkdir -p $work/{corpus,found}/"$target"
[ -d $work/seeds ] ||
    build/fuzz/fuzz_seeds $work/seeds tests/fuzz/{seeds,findings}/* tests/nyxioplugins/collada/*.dae
grep -rohE '"[A-Za-z][A-Za-z0-9_ |:.-]{0,40}"' nyxfilesdk/{nyxioplugins,manager,objects,animation,scene,geometry} |
    sort -u >$work/words

case $target in
field_file) seeds=(seeds/{binary,ascii,encrypted}) ;;
scenes) seeds=() ;; # the bytes are the steps of a host
*) seeds=(seeds/"${target%_toolkit}") ;;
esac
cp build/fuzz/"$program" "$TMPDIR/fuzzer"
cd $work

# The inputs name files to read and to write: they must not do so as root.
as_nobody=
if [ "$(id -u)" = 0 ]; then
    chown -R nobody . "$TMPDIR"
    as_nobody="setpriv --reuid=nobody --regid=nogroup --clear-groups"
fi
export UBSAN_OPTIONS=print_stacktrace=1 ASAN_OPTIONS=quarantine_size_mb=32:max_malloc_fill_size=512
# A file may take two seconds of processor time, which limits.cc counts; the time-out is for what never ends.
time $as_nobody "$TMPDIR/fuzzer" -entropic=0 -max_total_time="$seconds" -dict=words -max_len=32768 \
    -timeout=20 -rss_limit_mb=512 -malloc_limit_mb=512 -print_funcs=0 -artifact_prefix=found/"$target"/ "${@:3}" \
    corpus/"$target" "${seeds[@]}"
