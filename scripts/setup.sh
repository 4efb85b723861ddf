#!/usr/bin/env bash
# Installs what the build needs on Debian and its relatives: scripts/setup.sh [FURTHER PACKAGE...]
# Says nothing when all is there.
set -euo pipefail

packages=(g++ cmake make ninja-build ccache lld pkg-config ca-certificates
  libtbb-dev libeigen3-dev nlohmann-json3-dev libgtest-dev libbenchmark-dev libgmp-dev "$@")

missing=()
for package in "${packages[@]}"; do
  status=$(dpkg-query -W -f='${Status}' "$package" 2>/dev/null || true)
  [[ $status == "install ok installed" ]] || missing+=("$package")
done
((${#missing[@]})) || exit 0

root=()
if ((EUID != 0)); then
  command -v sudo >/dev/null || { echo "setup: run as root, or install sudo; missing: ${missing[*]}" >&2; exit 1; }
  root=(sudo)
fi
echo "setup: installing ${missing[*]}"
for attempt in 1 2 3; do
  if "${root[@]}" apt-get update -qq; then break; fi
  ((attempt < 3)) || { echo "setup: apt-get update failed three times" >&2; exit 1; }
  sleep $((5 * attempt))
done
"${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
echo "setup: done"
