#!/usr/bin/env bash
# Installs what is needed, builds the library and converts a scene: ./run.sh IN OUT [binary|ascii|encrypted].
# Without arguments it writes a small animated scene, reads it back and prints it.
set -euo pipefail
caller=$PWD
cd "$(dirname "$0")"
root=$PWD
. scripts/packages.sh

# What the tools say, errors above all, stays out of the way of the result.
{
    cmake --preset release
    cmake --build --preset release --target nyxsdk
    cmake --install build/release --prefix build/installed
    cmake -S examples -B build/examples -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_PREFIX_PATH="$PWD/build/installed"
    cmake --build build/examples
} >&2
cd "$caller"
"$root/build/examples/convert" "$@"
