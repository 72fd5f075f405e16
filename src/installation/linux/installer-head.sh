#!/bin/sh
# Installs Talvero for the person who runs this file, and starts it. Nothing here needs an administrator.
# With --remove it takes Talvero off this account again; the reader's data stays.
version='@VERSION@'
home=${XDG_DATA_HOME:-$HOME/.local/share}/talvero

# Says it in a window where nobody reads a terminal.
fail() {
  echo "$1" >&2
  [ -t 2 ] || zenity --error --no-markup --title=Talvero --text="$1" || kdialog --title Talvero --error "$1" ||
    xmessage -center "$1"
  exit 1
}

start_if_installed() {
  there=$(basename "$(readlink "$home/current")")
  if [ "$(printf '%s\n' "$version" "$there" | sort -V | tail -n 1)" = "$there" ]; then
    exec "$home/Talvero" "$@" 9>&-
  fi
}

if [ "$1" = --remove ]; then
  [ -x "$home/Talvero" ] || fail "Talvero isn't installed on this account."
  exec "$home/Talvero" --remove
fi

[ "$(uname -sm)" = "Linux x86_64" ] || fail "This Talvero is for Linux on x64."
start_if_installed "$@"
command -v xz >/dev/null || fail "Talvero comes packed with xz: please install it (on Debian and Ubuntu, the package xz-utils)."
mkdir -p "$home" || fail "Talvero can't write to $home."

# A second click waits for the first one's installation, and starts it.
exec 9>"$home/installing"
flock 9
start_if_installed "$@"
echo "Installing Talvero $version..."
new=$home/unpacked
rm -rf "$new"
if mkdir "$new" && tail -n "+@FIRST_LINE@" "$0" | tar -xJ -C "$new" && "$new/node" "$new/main/installer.js" "$new"; then
  exec "$home/Talvero" "$@" 9>&-
fi
rm -rf "$new"
fail "Talvero could not be installed: this file may be damaged, or the disk full."
