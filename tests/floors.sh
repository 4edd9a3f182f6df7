#!/usr/bin/env bash
# floors.sh SOURCE: every folder includes files of its own and of lower floors, and nothing else. Of the
# floors above the interfaces core knows sparse/shared alone, which keeps to itself and the floors below.
set -eu
cd "$1"
grep -rHoE '^#include "[a-z_0-9]+/[^"]+' src core | awk '
  BEGIN {
    n = split("base|frame simd|kernel_api|core_api|trans xblas|blas dft|conv lapack spblas|pde sparse|core", floors, "|")
    for (i = 1; i <= n; ++i) { k = split(floors[i], names, " "); for (j = 1; j <= k; ++j) floor[names[j]] = i }
  }
  function below(from, to) { return from == to || (floor[to] && floor[to] < floor[from]) }
  {
    split($0, part, ":"); sub("^src/", "", part[1]); sub(".*\"", "", part[2])
    split(part[1], from, "/"); split(part[2], to, "/")
    shared = to[1] == "sparse" && to[2] == "shared"
    right = below(from[1], to[1])
    if (from[1] == "core") right = right && (to[1] == "core" || floor[to[1]] <= floor["core_api"] || shared)
    if (from[1] == "sparse" && from[2] == "shared") right = right && (to[1] != "sparse" || shared)
    if (!right) { print part[1] " includes " part[2]; ++wrong }
  }
  END { exit wrong || !NR }'
