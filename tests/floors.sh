#!/usr/bin/env bash
# floors.sh SOURCE: every folder includes files of its own and of lower floors, and nothing else.
set -eu
cd "$1"
grep -rHoE '^#include "[a-z_0-9]+/' src core | awk '
  BEGIN {
    n = split("base|frame simd|kernel_api|core_api|trans xblas|blas dft|conv lapack spblas|pde sparse|core", floors, "|")
    for (i = 1; i <= n; ++i) { k = split(floors[i], names, " "); for (j = 1; j <= k; ++j) floor[names[j]] = i }
  }
  {
    split($0, part, ":"); split(part[1], path, "/"); split(part[2], quoted, "\""); sub("/", "", quoted[2])
    from = path[1] == "src" ? path[2] : path[1]; to = quoted[2]
    if (from != to && !(floor[to] && floor[to] < floor[from])) { print part[1] " includes " to; ++wrong }
  }
  END { exit wrong || !NR }'
