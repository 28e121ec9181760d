#!/bin/sh
# Starts systemd for a test, as the first process of new namespaces: see running_systemd.h.
#
#   boot_systemd.sh ROOT HOME_OF_NOBODY
#
# systemd can write only below ROOT. It knows only the units that this script creates, and those in
# ROOT. Once the namespaces are ready, the file "ROOT/systemd.pid" has the process id that systemd
# has outside of them.
set -eu
root=$1
home=$2
read -r pid _ < /proc/self/stat

mkdir -p "$root/etc/systemd/system" "$root/run/user/65534" "$root/run/systemd" "$root/dev"
touch "$root/run/systemd/of-a-test"  # The launchers of test bundles look for it.
chown 65534 "$root/run/user/65534"
chmod 700 "$root/run/user/65534"

mount --bind "$root" "$root"
mount -o remount,bind,ro /
mount -t proc proc /proc
mount -o bind,ro /proc/sys /proc/sys
mount -t tmpfs tmpfs /sys
mkdir -p /sys/fs/cgroup
mount -t cgroup2 cgroup2 /sys/fs/cgroup
mount -t tmpfs -o mode=755 tmpfs "$root/dev"
for device in null zero random urandom; do
  touch "$root/dev/$device"
  mount --bind "/dev/$device" "$root/dev/$device"
done
mount --rbind "$root/dev" /dev
mount --bind "$root/run" /run
for folder in /etc/systemd /lib/systemd/system /lib/systemd/user /lib/systemd/*-generators \
  /usr/local/lib/systemd; do
  [ ! -d "$folder" ] || mount -t tmpfs -o mode=755 tmpfs "$folder"
done
mkdir /etc/systemd/system
mount --bind "$root/etc/systemd/system" /etc/systemd/system

for units in /lib/systemd/system /lib/systemd/user; do
  for target in sysinit basic timers sockets shutdown; do
    printf '[Unit]\nDefaultDependencies=no\n' > "$units/$target.target"
  done
  printf '[Unit]\nWants=basic.target timers.target sockets.target\n' > "$units/default.target"
done
cat > /lib/systemd/system/session-of-nobody.service <<END
[Service]
Type=notify
User=65534
Delegate=yes
Environment=XDG_RUNTIME_DIR=/run/user/65534 "HOME=$home" "XDG_CONFIG_HOME=$home/.config"
ExecStart=/lib/systemd/systemd --user
END

echo "$pid" > "$root/systemd.pid.new"
mv "$root/systemd.pid.new" "$root/systemd.pid"
exec env -i container=test /lib/systemd/systemd
