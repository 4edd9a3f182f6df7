#!/usr/bin/env bash
# readme.sh SOURCES BUILD COMPILER: the example of README.md compiles and runs as it stands.
set -eu
directory=$(mktemp -d)
trap 'rm -r "$directory"' EXIT
cd "$directory"
ln -s "$1/src" src
ln -s "$2" build
ln -s "$3" c++
sed -n '/^    #include/,/^    }/p' "$1/README.md" >example.cpp
PATH=$PWD:$PATH
eval "$(grep '^    c++' "$1/README.md")"
./a.out | diff - <(sed -n 's,.*// ,,p' example.cpp)
