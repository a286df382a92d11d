#!/usr/bin/env bash
# Tries Qiv on a new machine: a Debian with Git, Node.js and npm, and nothing else. It needs root and mmdebstrap.
#
#   scripts/bare-machine.sh FOLDER                      runs .ci/run there as root
#   scripts/bare-machine.sh FOLDER npm test             runs another command
#   PERSON=1 scripts/bare-machine.sh FOLDER npm test    runs it as an ordinary user
#
# The machine is made in FOLDER, and stays there until you remove it. Each run has a fresh clone of what is committed.
set -eu
machine=$(realpath "$1")
shift
[ $# -gt 0 ] || set -- .ci/run
sources=$(realpath "$(dirname "$0")/..")
certificates=/etc/ssl/certs/ca-certificates.crt # a company's network may need its own

if [ ! -e "$machine/etc/made" ]; then
  mmdebstrap --variant=minbase --include=git,nodejs,npm,ca-certificates trixie "$machine"
  cp $certificates "$machine/usr/local/share/ca-certificates/maker.crt"
  chroot "$machine" update-ca-certificates
  chroot "$machine" useradd --create-home person
  touch "$machine/etc/made"
fi

user=root home=/root
[ -z "${PERSON:-}" ] || user=person home=/home/person
rm -rf "$machine$home/qiv"
git clone --quiet "$sources" "$machine$home/qiv"
chroot "$machine" chown -R $user "$home/qiv"

# Programs in a mere chroot may open no user namespaces, which sandboxes are made of. So the machine gets a root of its own.
export machine user home certificates
exec unshare --mount --pid --fork --kill-child bash -euc '
  mount --rbind "$machine" "$machine"
  cd "$machine"
  mount -t proc proc proc
  mount --rbind /sys sys
  mount --rbind /dev dev
  mount -t tmpfs tmpfs dev/shm
  cp /etc/resolv.conf etc/resolv.conf
  pivot_root . mnt
  umount --lazy /mnt
  cd "$home/qiv"
  env --ignore-environment HOME="$home" PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin \
    NODE_EXTRA_CA_CERTS="$certificates" setpriv --reuid="$user" --regid="$user" --init-groups "$@"
  exit 0 # so that this shell stays the first process, which others expect to clean up after those that have ended
' bash "$@"
