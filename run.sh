#!/usr/bin/env bash
# Installs what is needed, builds the library and converts a scene: ./run.sh IN OUT [binary|ascii|encrypted].
# Without arguments it writes a small animated scene, reads it back and prints it.
set -euo pipefail
caller=$PWD
cd "$(dirname "$0")"
root=$PWD
. scripts/packages.sh

# What the tools say stays out of the way of the result. CMake tells of its errors on standard error anyway.
{
    cmake -S . -B build/library -G Ninja -DBUILD_TESTING=OFF -DCMAKE_BUILD_TYPE=Release \
        -DCMAKE_CXX_FLAGS_RELEASE=-O2 >/dev/null
    cmake --build build/library
    cmake --install build/library --prefix build/installed >/dev/null
    cmake -S examples -B build/examples -G Ninja -DCMAKE_BUILD_TYPE=Release \
        -DCMAKE_PREFIX_PATH="$PWD/build/installed" >/dev/null
    cmake --build build/examples
} >&2
cd "$caller"
if [ $# = 0 ]; then
    exec "$root/build/examples/sample"
fi
exec "$root/build/examples/convert" "$@"
