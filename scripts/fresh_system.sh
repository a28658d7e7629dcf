#!/usr/bin/env bash
# fresh_system.sh SUITE COMMAND: runs the command in a clone of the last commit, on a minimal Debian that is made
# for it: fresh_system.sh trixie "./run.sh && ./test.sh". Where no such system can be made it says so, and succeeds.
set -euo pipefail
cd "$(dirname "$0")/.."
suite=$1 command=$2
skip() {
    echo "Not tried on Debian $suite: $1" >&2
    exit 0
}
[ "$(id -u)" = 0 ] || skip "only root can make a system"
unshare --mount true 2>/dev/null || skip "nothing can be mounted here"
(more_packages=debootstrap && . scripts/packages.sh) || skip "debootstrap can't be installed"

root=$(mktemp -d)
chmod 755 "$root" # as other users find it there
trap 'rm -rf --one-file-system "$root" "$root.log"' EXIT
# The mirror that this machine uses, whatever it is.
mirror=$(apt-get indextargets --format '$(SITE)' 'Created-By: Packages' | grep -v security | head -n 1)
debootstrap --variant=minbase "$suite" "$root" "$mirror" >"$root.log" || skip "$(tail -n 1 "$root.log")"
cp -rL /etc/apt/apt.conf.d/. "$root/etc/apt/apt.conf.d/"
cp -L /etc/resolv.conf /etc/hosts "$root/etc/"
git clone -q --no-hardlinks . "$root/srv/nyxsdk"

# The compiler's cache stays for the next system. What is mounted goes with the command.
cache=${XDG_CACHE_HOME:-$HOME/.cache}/nyxsdk-$suite
mkdir -p "$cache" "$root/root/.cache/ccache"
unshare --mount bash -euc '
    mount -t proc proc "$1/proc"
    mount --rbind /dev "$1/dev"
    mount --bind "$2" "$1/root/.cache/ccache"
    cd "$1" && exec env -i PATH=/usr/sbin:/usr/bin:/sbin:/bin HOME=/root TERM=dumb "${@:4}" \
        chroot . bash -c "cd /srv/nyxsdk && $3"' \
    - "$root" "$cache" "$command" $(env | grep -i '_proxy=' || true) WARNINGS_AS_ERRORS="${WARNINGS_AS_ERRORS:-}"
