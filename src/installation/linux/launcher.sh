#!/bin/sh
# Starts the Talvero that is in force. A new version that failed to come up twice gives way to the one before it.
# With --remove it takes Talvero off this account; the reader's data stays.
program=$0
# The desktop names the file by its whole path, which asks for no other program here: each would hold up the start.
if [ -L "$0" ] || [ "${0#/}" = "$0" ]; then program=$(readlink -f "$0"); fi
cd -P -- "${program%/*}" && home=$PWD
trial=$home/trial

run() {
  exec "$home/current/node" "$home/current/main/$@"
}

[ "$1" = --remove ] && run installer.js --remove

# The file is there until the version in force has come up once. It holds the processes that tried.
if [ -e "$trial" ]; then
  failed=0
  is_coming=
  while read -r process; do
    case $(readlink "/proc/$process/exe") in
      "$home"/versions/*) is_coming=yes ;;
      *) failed=$((failed + 1)) ;;
    esac
  done <"$trial"
  if [ "$failed" -ge 2 ] && [ -z "$is_coming" ] && [ -e "$home/previous" ]; then
    basename "$(readlink "$home/current")" >"$home/refused"
    mv -T "$home/previous" "$home/current"
    rm "$trial"
  elif [ -z "$is_coming" ]; then
    echo $$ >>"$trial"
  fi
fi

export APPIMAGE="$home/Talvero"
# A stick that this was started from can be taken out.
cd
run main.js "$@"
