#!/bin/sh
# The installer in the updater's own package: the new version puts itself beside the others.
updater="$(dirname "$0")/TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater"
if [ "${UPDATE_IS_MACHINE:-0}" = 1 ]; then
  exec "$updater" --update --system
fi
exec "$updater" --update
