#!/usr/bin/env bash
# fetch_servers.sh <folder>: unpacks Debian's vsftpd, ProFTPD and OpenSSH server there, for the tests and the benchmark.
# They are not installed, because that would start a public service on this computer.
set -eu
mkdir -p "$1/packages"
cd "$1/packages"
# Without the servers only the tests that need them fail, and say so. The next build tries again.
libraries="libhashkit2 libhiredis0.14 libmemcached11 libmemcachedutil2 libpcre2-posix3"  # of ProFTPD
if ! apt-get download -qq vsftpd openssh-server proftpd-core $libraries 2>download.log; then
    cat download.log >&2
    echo "vsftpd, openssh-server and proftpd-core could not be fetched; 'apt-get update' may help." >&2
    exit 0
fi
for package in *.deb; do dpkg -x "$package" ..; done
cd ..
rm -r packages
touch unpacked
