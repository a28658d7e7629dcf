#!/usr/bin/env bash
# Installs what is needed, builds the library and runs all its tests, plain and with sanitizers.
set -euo pipefail
cd "$(dirname "$0")"
echo "Builds the library and runs its tests, first plain, then with sanitizers. On 8 cores this takes about a
quarter of an hour the first time, and two minutes once all is built."
more_packages="libgtest-dev libgmock-dev libbenchmark-dev python3-collada python3-ezdxf python3-lxml python3-pkg-resources libtinyobjloader-dev"
. scripts/packages.sh

for preset in release sanitize; do
    cmake --preset $preset >/dev/null
    cmake --build --preset $preset
    ctest --preset $preset --parallel "$(nproc)"
done
echo "All tests passed, plain and with sanitizers."
