#!/usr/bin/env bash
# Builds one example program and lets it work on two small bodies.
set -euo pipefail
cd "$(dirname "$0")/.."
program=boolean
[[ -f examples/$program.cpp ]] || program=measure

scripts/setup.sh
cmake --preset release >/dev/null
cmake --build --preset release --target "example_$program"
"build/release/bin/$program" examples/data/block.obj examples/data/ball.off
