#!/usr/bin/env bash
# Installs what is needed, builds the library and converts a scene: ./run.sh IN OUT [FORM], see --help.
# Without arguments it writes a small animated scene, sample.nyx, reads it back and prints it.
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

# Configures a build folder that is new, or was made in another place before the checkout was moved.
configure() {
    grep -qsxF "CMAKE_CACHEFILE_DIR:INTERNAL=$root/$1" "$1/CMakeCache.txt" || rm -rf "$1"
    [ -e "$1/build.ninja" ] || cmake -B "$1" -G Ninja -DCMAKE_BUILD_TYPE=Release "${@:2}" >/dev/null
}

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

# One run at a time installs and builds; the others wait for it.
mkdir -p build
{
    flock 9
    . scripts/packages.sh
    configure build/library -S . -DBUILD_TESTING=OFF -DCMAKE_CXX_FLAGS_RELEASE=-O2 \
        -DCMAKE_COMPILE_WARNING_AS_ERROR="${WARNINGS_AS_ERRORS:-}"
    build build/library
    if [ ! build/installed/made -nt build/library/libnyxsdk-4_0.so ]; then
        cmake --install build/library --prefix build/installed >/dev/null
        touch build/installed/made
    fi
    configure build/examples -S examples -DCMAKE_PREFIX_PATH="$root/build/installed"
    build build/examples
} 9>build/lock >&2
cd "$caller"
if [ $# = 0 ]; then
    exec "$root/build/examples/sample"
fi
exec "$root/build/examples/convert" "$@"
