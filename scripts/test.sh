#!/usr/bin/env bash
# Builds everything and runs all tests: scripts/test.sh [PRESET], release by default.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}

if [[ $preset == clang ]]; then scripts/setup.sh clang; else scripts/setup.sh; fi
cmake --preset "$preset"
cmake --build --preset "$preset"
ctest --preset "$preset"
