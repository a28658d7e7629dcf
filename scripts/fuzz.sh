#!/usr/bin/env bash
# fuzz.sh TARGET [SECONDS [OPTION...]]: installs what fuzzing needs, builds, makes seeds and runs one fuzzer
# until it finds something; with "-fork=8 -ignore_crashes=1" it runs eight and goes on.
# Targets: binary, ascii, encrypted (the whole import of that form), collada, dxf, obj, package, vts, vts_toolkit and field_file.
# Options go to libFuzzer.
# The corpus and what is found stay in build/fuzz/work. "build/fuzz/fuzz_import FILE" repeats a finding; when
# it is mended, it goes as a small file into tests/fuzz/findings.
set -euo pipefail
cd "$(dirname "$0")/.."
target=${1:?binary, ascii, encrypted, collada, dxf, obj, package, vts, vts_toolkit or field_file}
seconds=${2:-600}
more_packages="clang-19 libclang-rt-19-dev llvm-19"
. scripts/packages.sh

cmake --preset fuzz >/dev/null
cmake --build --preset fuzz --target fuzz_import fuzz_field_file fuzz_collada fuzz_dxf fuzz_obj fuzz_package fuzz_vts fuzz_vts_toolkit fuzz_seeds

work=build/fuzz/work
TMPDIR=$(mktemp -d -p /dev/shm)
export TMPDIR
trap 'rm -rf "$TMPDIR"' EXIT
mkdir -p $work/{corpus,found}/"$target"
[ -d $work/seeds ] || build/fuzz/fuzz_seeds $work/seeds tests/fuzz/*.nyx tests/fuzz/findings/*.nyx
grep -rohE '"[A-Za-z][A-Za-z0-9_ |:.-]{0,40}"' nyxfilesdk/{nyxioplugins,manager,objects,animation,scene,geometry} |
    sort -u >$work/words

program=fuzz_import seeds=seeds/$target
if [ "$target" = field_file ]; then
    program=fuzz_field_file seeds=seeds
elif [ "$target" = vts_toolkit ]; then
    program=fuzz_vts_toolkit # its mutator makes the first input
    mkdir -p $work/$seeds
elif [ "$target" = obj ] || [ "$target" = package ] || [ "$target" = dxf ] || [ "$target" = vts ]; then
    program=fuzz_$target
    cp -r tests/fuzz/"$target" $work/seeds
elif [ "$target" = collada ]; then
    program=fuzz_collada
    mkdir -p $work/$seeds
    cp tests/nyxioplugins/collada/*.dae $work/$seeds
fi
cp build/fuzz/$program "$TMPDIR/fuzzer"
cd $work

# The inputs name files to read and to write: they must not do so as root.
as_nobody=
if [ "$(id -u)" = 0 ]; then
    chown -R nobody . "$TMPDIR"
    as_nobody="setpriv --reuid=nobody --regid=nogroup --clear-groups"
fi
export UBSAN_OPTIONS=print_stacktrace=1
time $as_nobody "$TMPDIR/fuzzer" -entropic=0 -max_total_time="$seconds" -dict=words -max_len=32768 \
    -timeout=20 -rss_limit_mb=1500 -malloc_limit_mb=256 -artifact_prefix=found/"$target"/ "${@:3}" \
    corpus/"$target" "$seeds"
