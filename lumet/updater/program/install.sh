#!/bin/sh
# The installer in the updater's own package. The new version installs itself beside the other
# versions.
updater="$(dirname "$0")/TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater"
if [ "${UPDATE_IS_MACHINE:-0}" = 1 ]; then
  exec "$updater" --update --system
fi
exec "$updater" --update
