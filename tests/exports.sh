#!/usr/bin/env bash
# exports.sh LIBRARY MAP: the functions with C names that the library defines are exactly the names on
# its list. One that is defined but not listed is hidden by the linker and shows up here as well.
set -eu
listed=$(sed -n '2,/^local/p' "$2" | grep -v '^local' | tr -d ';' | sort)
defined=$(nm --defined-only "$1" | awk '$2 ~ /^[TtWi]$/ && $3 ~ /^(qel_|dll_)[A-Za-z0-9_]*$/ {print $3}' | sort -u)
diff <(echo "$listed") <(echo "$defined") && echo "$(wc -l <<<"$listed") names"
