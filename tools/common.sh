# Functions and lists for the other scripts of this folder, which source this file.
set -euo pipefail
# The updater runs no programs as root that other users could have changed. So they must not be able
# to write to the files that are built here.
umask 022
cd "$(dirname "${BASH_SOURCE[0]}")/.."

say() { printf '== %s\n' "$*"; }
fail() {
  printf '%s\n' "$*" >&2
  exit 1
}

# After "sudo", makes the user who has called it the owner of the build folder. Otherwise this user
# couldn't delete it.
give_back_output() {
  if [ "$(id -u)" = 0 ] && [ -n "${SUDO_UID:-}" ] && [ -d out ]; then
    chown -hR "$SUDO_UID:${SUDO_GID:-}" out
  fi
}
trap give_back_output EXIT

build_packages=(
  g++ clang clang-format cmake ninja-build ccache pkg-config
  libssl-dev protobuf-compiler libprotobuf-dev libabsl-dev zlib1g-dev libbrotli-dev libicu-dev
  libdouble-conversion-dev liblzma-dev libcurl4-openssl-dev
  libgtest-dev libgmock-dev
)
test_packages=(
  zip xz-utils lld llvm genisoimage 7zip xorriso tzdata openssl ca-certificates systemd
)
# The packages that an installed updater needs, besides systemd. docs/deploying.md has the same
# list.
runtime_packages=(
  ca-certificates 7zip xorriso libbrotli1 libcurl4 liblzma5 libssl3 libstdc++6 zlib1g
)

# Installs those of the given packages that are missing.
install_packages() {
  local missing=() package
  for package in "$@"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' ||
      missing+=("$package")
  done
  [ ${#missing[@]} = 0 ] && return
  say "Installing ${missing[*]}"
  local as_root=()
  [ "$(id -u)" = 0 ] || as_root=(sudo)
  "${as_root[@]}" apt-get update -qq
  # Without "</dev/null", apt-get would read the commands that somebody has pasted into the terminal
  # together with this one.
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
    apt-get install -y -qq --no-install-recommends "${missing[@]}" </dev/null >/dev/null
}

# Builds the given targets, or everything, with a preset of CMakePresets.json.
build() {
  local preset=$1
  shift
  say "Building ($preset)"
  cmake --preset "$preset" >/dev/null
  if [ -t 1 ]; then
    (cd "out/$preset" && ninja "$@") # In a terminal, it shows its progress in a single line.
  else
    ninja -C "out/$preset" --quiet "$@" | sed '/^ninja: no work to do/d'
  fi
}
