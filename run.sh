#!/usr/bin/env bash
# Installs what is needed, builds the library and converts a scene: ./run.sh IN OUT [FORM], see --help.
# Without arguments it writes a small animated scene, reads it back and prints it.
set -euo pipefail
caller=$PWD
cd "$(dirname "$0")"
root=$PWD

usage() { sed -n '/^Usage: /,/^)";$/{/^)/!p}' examples/convert.cpp; }
case $#:${1:-} in
*:--help | *:-h) usage && exit 0 ;;
0:* | 2:* | 3:*) ;;
*) usage >&2 && exit 1 ;;
esac
. scripts/packages.sh

# What the tools say stays out of the way of the result. The first build takes minutes, and shows its
# progress; later ones speak only when they fail. CMake tells of its errors on standard error anyway.
build() {
    if [ ! -e build/examples/convert ]; then
        cmake --build "$1"
    elif ! said=$(cmake --build "$1" 2>&1); then
        echo "$said"
        return 1
    fi
}
{
    cmake -S . -B build/library -G Ninja -DBUILD_TESTING=OFF -DCMAKE_BUILD_TYPE=Release \
        -DCMAKE_CXX_FLAGS_RELEASE=-O2 >/dev/null
    build build/library
    cmake --install build/library --prefix build/installed >/dev/null
    cmake -S examples -B build/examples -G Ninja -DCMAKE_BUILD_TYPE=Release \
        -DCMAKE_PREFIX_PATH="$PWD/build/installed" >/dev/null
    build build/examples
} >&2
cd "$caller"
if [ $# = 0 ]; then
    exec "$root/build/examples/sample"
fi
exec "$root/build/examples/convert" "$@"
