#!/usr/bin/env bash
# Downloads the i386 libraries that the 32-bit programs use:   i386_packages.sh FOLDER
# The machine's own packages, and the list of its architectures, stay as they are.
set -euo pipefail

state=$(mktemp -d)
trap 'rm -rf "$state"' EXIT
mkdir -p "$state"/{lists,archives}/partial
touch "$state/status"
apt() {
    apt-get -qq -o APT::Architecture=i386 -o APT::Architectures=i386 -o APT::Sandbox::User= \
        -o Dir::State="$state" -o Dir::State::status="$state/status" -o Dir::Cache="$state" "$@"
}
apt update
apt install -y --no-install-recommends --download-only libpq5 libsqlite3-0 libssl3

rm "$state"/archives/{libc6,libgcc-s1,gcc-*-base}_*.deb  # which come with g++-multilib
for package in "$state"/archives/*.deb; do
    dpkg-deb --extract "$package" "$state/root"
done
mkdir -p "$(dirname "$1")"
cp -r "$state/root" "$1.new"
mv "$1.new" "$1"
