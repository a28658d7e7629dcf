#!/usr/bin/env bash
# Installs what is needed, builds the library and runs its main job.
set -euo pipefail
cd "$(dirname "$0")"
. scripts/packages.sh

cmake --preset release >/dev/null
cmake --build --preset release --target nyxsdk >/dev/null
cmake --install build/release --prefix build/installed >/dev/null
cmake -S examples -B build/examples -G Ninja -DCMAKE_BUILD_TYPE=Release -DCMAKE_PREFIX_PATH="$PWD/build/installed" >/dev/null
cmake --build build/examples >/dev/null
build/examples/hello "$@"
