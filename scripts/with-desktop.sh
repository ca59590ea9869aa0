#!/bin/sh
# Runs its arguments in a desktop of their own: display, window manager, session bus and unlocked keyring.
# Nothing of the user's own session is touched, and everything ends with the command.
set -eu

if [ "${YORV_WITH_DESKTOP:-}" != inside ]; then
  home=$(mktemp -d "${TMPDIR:-/tmp}/yorv-desktop-XXXXXX")
  export YORV_WITH_DESKTOP=inside HOME="$home" XDG_RUNTIME_DIR="$home/run"
  export XDG_SESSION_TYPE=x11 GDK_BACKEND=x11 NO_AT_BRIDGE=1 npm_config_update_notifier=false
  unset WAYLAND_DISPLAY XDG_DATA_HOME XDG_CONFIG_HOME XDG_CACHE_HOME XDG_CURRENT_DESKTOP DBUS_SESSION_BUS_ADDRESS
  trap 'rm -rf "$home" 2>/dev/null || true' EXIT
  trap 'exit 130' INT TERM
  mkdir -m 700 "$XDG_RUNTIME_DIR"
  code=0
  dbus-run-session -- "$0" "$@" || code=$?
  exit "$code"
fi

# The server picks a free display and writes its number.
number="$XDG_RUNTIME_DIR/display"
mkfifo "$number"
Xvfb -displayfd 3 -screen 0 1920x1080x24 -nolisten tcp 3>"$number" 2>/dev/null &
server=$!
read -r display <"$number"
export DISPLAY=":$display"
openbox >/dev/null 2>&1 &
manager=$!
trap 'kill $manager $server 2>/dev/null || true' EXIT
trap 'exit 130' INT TERM

printf test | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1
# Stands in for the machine's own bus, which tells of sleep.
export DBUS_SYSTEM_BUS_ADDRESS="$DBUS_SESSION_BUS_ADDRESS"

code=0
"$@" || code=$?
exit "$code"
