#!/usr/bin/env bash
# readme.sh SOURCES BUILD COMPILER: the example of README.md compiles and runs as it stands, and its
# command builds the programs of examples/, too.
set -eu
directory=$(mktemp -d)
trap 'rm -r "$directory"' EXIT
cd "$directory"
ln -s "$1/src" src
ln -s "$2" build
ln -s "$3" c++
PATH=$PWD:$PATH
command=$(grep '^    c++' "$1/README.md")
sed -n '/^    #include/,/^    }/p' "$1/README.md" >example.cpp
eval "$command"
./a.out | diff - <(sed -n 's,.*// ,,p' example.cpp)
for program in "$1"/examples/*.cpp; do
  cp "$program" example.cpp
  eval "$command"
  ./a.out
done
