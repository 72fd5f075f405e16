#!/bin/sh
# Installs Talvero for the person who runs this file, and starts it. Nothing here needs an administrator.
# With --remove it takes Talvero off this account again; the reader's data stays.
version='@VERSION@'
data=${XDG_DATA_HOME:-$HOME/.local/share}
home=$data/talvero
new=$home/unpacked

# Says it in a window where nobody reads a terminal.
fail() {
  # Another click needn't wait until this one is read.
  exec 9>&-
  echo "$1" >&2
  if [ ! -t 2 ]; then
    if command -v zenity; then
      zenity --error --no-markup --title=Talvero --text="$1"
    elif command -v kdialog; then
      kdialog --title Talvero --error "$1"
    else
      xmessage -center "$(echo "$1" | fold -s -w 70)"
    fi
  fi >/dev/null 2>&1
  exit 1
}

# Unpacking takes a while on a busy machine. A window says so where nobody reads a terminal.
show_installing() {
  [ -t 2 ] && return
  if command -v zenity; then
    zenity --info --no-markup --title=Talvero --text="Installing Talvero $version..." 9>&- &
    shown=$!
  elif command -v kdialog; then
    kdialog --title Talvero --passivepopup "Installing Talvero $version..." 10 9>&- &
  fi >/dev/null 2>&1
}

# The reader may have closed it.
hide_installing() {
  [ -z "$shown" ] || kill "$shown" 2>/dev/null || :
}

# An installation or a removal that was cut off leaves none that could start.
is_whole() {
  [ -x "$home/Talvero" ] && [ -x "$home/current/node" ]
}

start_if_installed() {
  is_whole || return 0
  there=$(basename "$(readlink "$home/current")")
  if [ "$(printf '%s\n' "$version" "$there" | sort -V | tail -n 1)" = "$there" ]; then
    exec "$home/Talvero" "$@" 9>&-
  fi
}

if [ "$1" = --remove ]; then
  [ -e "$home" ] || fail "Talvero isn't installed on this account."
  is_whole && "$home/Talvero" --remove
  [ -e "$home" ] || exit 0
  # What is left of a Talvero that can't do it by itself.
  rm -rf "$home" "$data/applications/Talvero.desktop" "$data"/icons/hicolor/*/apps/talvero.png \
    "${XDG_CONFIG_HOME:-$HOME/.config}/autostart/Talvero.desktop" "${XDG_CACHE_HOME:-$HOME/.cache}/Talvero"
  echo "Talvero is removed."
  exit
fi

[ "$(uname -sm)" = "Linux x86_64" ] || fail "This Talvero is for Linux on x64."
# Node.js loads no program from there.
case $home in *\\*) fail "Talvero can't run from a folder with a backslash in its name: $home" ;; esac
start_if_installed "$@"
for need in tar:tar xz:xz-utils flock:util-linux; do
  command -v "${need%:*}" >/dev/null ||
    fail "Talvero needs ${need%:*} to unpack itself: please install it first (on Debian and Ubuntu, the package ${need#*:})."
done
mkdir -p "$home" && touch "$home/installing" || fail "Talvero can't write to $home."

# A second click waits for the first one's installation, and starts it.
exec 9>"$home/installing"
flock 9
start_if_installed "$@"
echo "Installing Talvero $version..."
show_installing
trap 'rm -rf "$new"; hide_installing; exit 1' HUP INT TERM
rm -rf "$new"
# What can't start is nothing to keep.
is_whole || rm -f "$home/current"
if mkdir "$new" && tail -n "+@FIRST_LINE@" "$0" | tar -xJ -C "$new" 2>/dev/null; then
  problem=$("$new/node" "$new/main/installer.js" "$new" 2>&1) && hide_installing && exec "$home/Talvero" "$@" 9>&-
fi
hide_installing
rm -rf "$new"
# The Talvero that ran may have put this version in force itself as it ended.
start_if_installed "$@"
fail "Talvero could not be installed: ${problem:-this file may be damaged, or the disk full.}"
