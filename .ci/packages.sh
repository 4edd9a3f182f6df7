#!/bin/sh
# packages.sh THING:PACKAGE...: installs the packages whose command or header is not there, or says
# which ones they are.
has() { command -v "$1" >/dev/null; }
found() {
  case $1 in
    *.h) echo "#include <$1>" | "${CXX:-c++}" -E -x c++ - >/dev/null 2>&1 ;;
    *) has "$1" ;;
  esac
}
missing=
for need; do found "${need%:*}" || missing="$missing ${need#*:}"; done
[ -n "$missing" ] || exit 0

[ "$(id -u)" = 0 ] && as_root=env || as_root=sudo
if has apt-get && has $as_root; then
  $as_root apt-get update -q &&
    $as_root DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $missing && exit
fi
echo "Please install these packages first:$missing" >&2
exit 1
