#!/usr/bin/env bash
# Makes this machine ready for a start without a terminal, and tells the user on the screen what it does and why it fails.
here=$(cd "$(dirname "$(readlink -f "${BASH_SOURCE[0]}")")" && pwd)

notify() {
  gdbus call --session --dest org.freedesktop.Notifications --object-path /org/freedesktop/Notifications \
    --method org.freedesktop.Notifications.Notify \
    Yorv 0 "$here/../assets/icons/icon.png" "$1" "$2" '[]' '{}' -- "$3" >/dev/null 2>&1
}

log=$(mktemp)
trap 'rm -f "$log"' EXIT
notify "Yorv is being updated" "It opens in some minutes." -1
"$here/prepare.sh" browser build 2>"$log" && exit
cat "$log" >&2
# The last lines say what is missing.
reason=$(tail -n 12 "$log")
title="Yorv could not start"
if command -v zenity >/dev/null; then zenity --error --no-markup --width=600 --title="$title" --text="$reason"
elif command -v xmessage >/dev/null; then xmessage "$title: $reason"
else notify "$title" "$reason" 0; fi
exit 1
