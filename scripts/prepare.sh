#!/usr/bin/env bash
# Makes this machine ready for what is named: "browser", "desktop" (what the desktop layer's own tests need), "build", "blob".
# Packages always come first. It asks nothing, and is quiet unless something takes a while.
set -u
cd "$(dirname "$(readlink -f "${BASH_SOURCE[0]}")")/.." || exit 1

fail() { echo "$1" >&2; exit 1; }

# Runs a command and names it once it lasts longer than a moment; its output shows only when it fails.
step() {
  local name=$1 log status; shift
  log=$(mktemp)
  "$@" >"$log" 2>&1 & local job=$!
  { sleep 1; kill -0 $job 2>/dev/null && echo "$name" >&2; } & local clock=$!
  wait $job; status=$?
  { kill $clock; wait $clock; } 2>/dev/null
  [ $status = 0 ] || { echo "$name failed:" >&2; tail -n 40 "$log" >&2; }
  rm -f "$log"
  return $status
}

# The versions that package.json names.
command -v node >/dev/null && node -e '
  const [major, minor] = process.versions.node.split(".").map(Number)
  process.exit((major === 20 && minor >= 19) || (major === 22 && minor >= 12) || major > 22 ? 0 : 1)' ||
  fail "Yorv needs Node.js 20.19 or 22.12, or later: install it and start again."

if ! node scripts/packages-current.js; then
  # npm empties the folder first; a linked one belongs to another copy of the project.
  [ -L node_modules ] && rm node_modules
  # The database compiles. Node.js mostly comes with the headers for that; without this they would be fetched again.
  prefix=$(node -p 'path.resolve(fs.realpathSync(process.execPath), "../..")')
  grep -qs "define NODE_MODULE_VERSION $(node -p process.versions.modules)\$" "$prefix/include/node/node_version.h" &&
    export npm_config_nodedir="$prefix"
  # The machine-learning runtime brings its own binaries; its installer would fetch more that nobody here uses.
  ONNXRUNTIME_NODE_INSTALL=skip step "Installing packages (some two minutes, once)…" npm ci --no-audit --no-fund || exit 1
fi

# Debian's packages can be installed without a question as root, or with sudo that asks for no password.
as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo -n "$@"; fi; }
may_install() { command -v apt-get >/dev/null && { [ "$(id -u)" = 0 ] || sudo -n true 2>/dev/null; }; }
install() {
  [ -n "$(find /var/lib/apt/lists -name '*_Packages*' -mtime -7 -print -quit 2>/dev/null)" ] || as_root apt-get update -q
  as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends "$@"
}

find_browser() {
  local name
  for name in "${YORV_BROWSER:-}" chromium chromium-browser google-chrome-stable google-chrome microsoft-edge-stable brave-browser; do
    [ -n "$name" ] && command -v "$name" >/dev/null && return 0
  done
  return 1
}

for need in "$@"; do
  case $need in
    browser)
      find_browser || {
        may_install && step "Installing the browser that draws the windows…" install chromium fonts-noto-color-emoji
        find_browser
      } || fail "Yorv draws its windows with a Chromium-based browser: install the package \"chromium\", or name yours in YORV_BROWSER."
      ;;
    desktop)
      missing=()
      while read -r program package; do command -v "$program" >/dev/null || missing+=("$package"); done <<'LIST'
Xvfb xvfb
xvfb-run xvfb
openbox openbox
dbus-run-session dbus
gnome-keyring-daemon gnome-keyring
xdotool xdotool
xprop x11-utils
zenity zenity
gio libglib2.0-bin
pdftotext poppler-utils
pkill procps
LIST
      [ ${#missing[@]} = 0 ] || {
        may_install || fail "The desktop tests need these packages: ${missing[*]}"
        step "Installing what the desktop tests need…" install "${missing[@]}" || exit 1
      }
      ;;
    build)
      stamp=$(mktemp)
      step "Building…" node scripts/build.js || { rm -f "$stamp"; exit 1; }
      # The time of the start counts: what was saved during the build is built next time.
      mv "$stamp" dist/.built
      ;;
    blob) step "Building the other sync engine…" node scripts/build.js blob || exit 1 ;;
  esac
done
