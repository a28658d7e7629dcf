# Sourced by the other scripts: makes sure that the packages the library is built with, and $more_packages, are there.
packages="g++ cmake ninja-build pkg-config ccache mold zlib1g-dev libxml2-dev libtiff-dev libminizip-dev libcurl4-openssl-dev"

# Without dpkg, CMake will say what is missing.
command -v dpkg-query >/dev/null || return 0

missing=
for package in $packages ${more_packages:-}; do
    dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'install ok installed' || missing="$missing $package"
done
if [ -n "$missing" ]; then
    if [ "$(id -u)" = 0 ]; then
        as_root=
    elif sudo -n true 2>/dev/null || { [ -t 0 ] && sudo true; }; then
        as_root=sudo
    else
        echo "These packages are missing, and only root can install them:$missing" >&2
        exit 1
    fi
    echo "Installing packages:$missing" >&2
    $as_root apt-get update -qq
    $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq $missing >/dev/null
fi

# ccache wants a home that can be written, which a container with a user's number may lack.
[ -w "${HOME:-}" ] || export HOME=$PWD/build
