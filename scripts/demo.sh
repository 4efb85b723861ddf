#!/usr/bin/env bash
# Builds the boolean program and joins two small bodies with it.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/setup.sh
cmake --preset release >/dev/null
cmake --build --preset release --target example_boolean
build/release/bin/boolean examples/data/block.obj union examples/data/ball.off build/union.obj
echo "The result is in build/union.obj"
