#!/bin/bash
# Follows the README like a newcomer: installs the library, builds the first program with the CMake lines given there
# and again through pkg-config, and compares its output with the one printed there.
set -euo pipefail

readme=$(cd "$(dirname "$0")/.." && pwd)/README.md
build=$1
work=$build/readme
rm -rf "$work"
mkdir -p "$work"

# block LANGUAGE: the first code block of that language.
block() { awk -v fence="^\`\`\`$1\$" '/^```$/ { if (on) exit } on; $0 ~ fence { on = 1 }' "$readme"; }
block cmake > "$work/CMakeLists.txt"
block cpp > "$work/first.cpp"
block text > "$work/expected"

export CXXFLAGS="-std=c++17 -Wall -Wextra -Wpedantic -Wshadow -Wconversion ${CI:+-Werror}"
cmake --install "$build" --prefix "$work/prefix" > /dev/null
cmake -G Ninja -S "$work" -B "$work/build" -DCMAKE_PREFIX_PATH="$work/prefix"
cmake --build "$work/build"
"$work/build/first" | diff "$work/expected" -

lib=$(dirname "$(find "$work/prefix" -name libSollarin.so)")
g++ $CXXFLAGS "$work/first.cpp" -o "$work/first" $(PKG_CONFIG_PATH=$lib/pkgconfig pkg-config --cflags --libs kestrix)
LD_LIBRARY_PATH=$lib "$work/first" | diff "$work/expected" -
