#!/usr/bin/env bash
# install.sh SOURCES BUILD COMPILER: a program outside finds the installed libraries and headers by CMake and
# by pkg-config. All macros of the headers begin with QEL_.
set -eu
directory=$(mktemp -d)
trap 'rm -r "$directory"' EXIT
cd "$directory"
cmake --install "$2" --prefix "$directory/installed" >/dev/null
if grep -rE '^ *# *define ' installed/include | grep -v 'define QEL_'; then exit 1; fi
cp "$1/examples/sparse.cpp" .
cat >CMakeLists.txt <<'END'
cmake_minimum_required(VERSION 3.20)
project(outside CXX)
find_package(qel_avx2 2.0 REQUIRED)
add_executable(outside sparse.cpp)
target_link_libraries(outside qel::qel_avx2 qel::qel_core)
END
cmake -S . -B build -DCMAKE_PREFIX_PATH="$directory/installed" -DCMAKE_CXX_COMPILER="$3" >/dev/null
cmake --build build
build/outside
command -v pkg-config >/dev/null || exit 0
export PKG_CONFIG_PATH=$(dirname "$(find installed -name '*.pc')")
"$3" -std=c++20 sparse.cpp $(pkg-config --cflags --libs qel_avx2) -o outside
LD_LIBRARY_PATH=$(pkg-config --variable=libdir qel_avx2) ./outside
