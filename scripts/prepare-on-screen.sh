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
"$here/prepare.sh" browser build 2>"$log" &
work=$!
title="Yorv is being updated"
text="It opens in some minutes."
if command -v zenity >/dev/null; then
  # Shows each step. The work goes on if the user closes the window.
  tail -f -n +1 --pid=$work "$log" | sed -u 's/^/# /' |
    zenity --progress --pulsate --auto-close --no-cancel --width=600 --title="$title" --text="$text" 2>/dev/null &
else notify "$title" "$text" -1; fi
wait $work && exit
cat "$log" >&2
# The last lines say what is missing.
reason=$(tail -n 12 "$log")
title="Yorv could not start"
if command -v zenity >/dev/null; then zenity --error --no-markup --width=600 --title="$title" --text="$reason"
elif command -v xmessage >/dev/null; then xmessage "$title: $reason"
else notify "$title" "$reason" 0; fi
exit 1
