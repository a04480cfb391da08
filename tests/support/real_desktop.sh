#!/usr/bin/env bash
# Runs a program on a real desktop that nobody sees. The first call starts the desktop, which stays; each further one
# runs in it. As root it makes a user for that.
#
#     real_desktop.sh gnome|gnome-x11|plasma|plasma-x11 PROGRAM ARGUMENT...
#     real_desktop.sh gnome --picture FILE.png
#     real_desktop.sh gnome --do "key alt+space" "type some words" "click 400 300"
#     real_desktop.sh gnome --end
#
# Tests that need a desktop take this one when they run in it:
#
#     real_desktop.sh plasma build/bin/vembra_daemon_tests --gtest_filter='WorkingDay.*'
#
# With these desktops come a key ring and other services, which every session bus of this machine starts from then on,
# also those of the tests: Chromium then waits for the password of a new key ring.
set -euo pipefail

packages="at-spi2-core dbus xwayland xvfb openbox python3-dbusmock imagemagick fonts-cantarell fonts-noto-core
    gnome-shell gjs gnome-session gnome-settings-daemon gnome-keyring xdg-desktop-portal-gnome
    plasma-desktop plasma-workspace-wayland kwin-x11 kwin-wayland breeze-icon-theme breeze-gtk-theme
    kde-config-gtk-style xdg-desktop-portal-kde kde-spectacle"

kind=${1:-}
case $kind in
gnome | gnome-x11 | plasma | plasma-x11) shift ;;
*) sed -n '2,/^set/s/^# \{0,1\}//p' "$0" && exit 2 ;;
esac
for program in gnome-shell startplasma-wayland startplasma-x11 spectacle; do
    command -v $program >/dev/null || { echo "Install first:" $packages >&2 && exit 1; }
done

user=$(id -un)
if [ "$(id -u)" = 0 ]; then
    user=vembra-$kind
    id "$user" >/dev/null 2>&1 || useradd --home-dir "/tmp/$user" --no-create-home --shell /bin/bash "$user"
fi
home=/tmp/vembra-$kind
joined=$home/joined # what programs of this desktop have in their environment
mkdir -p "$home"
chown "$user:" "$home"

as_user() {
    if [ "$user" = "$(id -un)" ]; then "$@"; else setpriv --reuid "$user" --regid "$user" --init-groups "$@"; fi
}
in_desktop() { as_user env -i bash -c '. "$0/joined" && cd && "$@"' "$home" "$@"; }

# Runs as the user, with an empty environment.
begin() {
    cd "$HOME"
    echo $$ >session
    mkdir -p .config/autostart bin -m 700 run .local/share/applications
    printf '[Desktop Entry]\nType=Application\nName=Joined\nExec=%s\n' "$HOME/bin/join" >.config/autostart/joined.desktop
    # Programs know of no keyboard, and none of them has it, until somebody has pressed a key.
    mkfifo hands
    printf '#!/bin/sh\nexport -p >"$HOME/joined.new" && mv "$HOME/joined.new" "$HOME/joined"
        exec /usr/bin/python3 "$HOME/hands.py" %s <>"$HOME/hands"\n' "$1" >bin/join
    # Neither the machine's sessions nor its power are this desktop's business.
    { read -r DBUS_SYSTEM_BUS_ADDRESS && read -r bus; } < <(dbus-daemon --session --fork --print-address=1 --print-pid=1)
    echo "$bus" >bus
    export DBUS_SYSTEM_BUS_ADDRESS VEMBRA_REAL_DESKTOP=$1
    /usr/bin/python3 -m dbusmock --system --template logind >/dev/null 2>&1 &
    case $1 in
    *-x11)
        export XDG_SESSION_TYPE=x11 DISPLAY=:$((RANDOM % 800 + 100))
        Xvfb "$DISPLAY" -screen 0 1440x900x24 -nolisten tcp &
        sleep 1
        ;;
    *) export XDG_SESSION_TYPE=wayland ;;
    esac
    case $1 in
    gnome*)
        local shell='--wayland --headless --virtual-monitor 1440x900'
        [ "$1" = gnome ] || shell=--x11
        sed "s|^Exec=.*|Exec=gnome-shell --unsafe-mode $shell|" /usr/share/applications/org.gnome.Shell.desktop \
            >.local/share/applications/org.gnome.Shell.desktop
        # It crashes without a system to ask, and takes the session with it.
        sed 's|^Exec=.*|Exec=true|; /Notify=\|AutoRestart=/d' /etc/xdg/autostart/org.gnome.SettingsDaemon.UsbProtection.desktop \
            >.config/autostart/org.gnome.SettingsDaemon.UsbProtection.desktop
        export XDG_CURRENT_DESKTOP=GNOME XDG_MENU_PREFIX=gnome-
        start='printf trial | gnome-keyring-daemon --unlock # as a login with a password does
            exec gnome-session --builtin --disable-acceleration-check'
        ;;
    plasma)
        printf '[Daemon]\nAutolock=false\n' >.config/kscreenlockerrc
        printf '#!/bin/sh\nexec /usr/bin/kwin_wayland_wrapper --virtual --width 1440 --height 900 "$@"\n' \
            >bin/kwin_wayland_wrapper
        cp /usr/bin/kwin_wayland bin # a copy hasn't the capability that containers refuse
        export KWIN_WAYLAND_NO_PERMISSION_CHECKS=1
        start='exec startplasma-wayland'
        ;;
    plasma-x11)
        printf '[Daemon]\nAutolock=false\n' >.config/kscreenlockerrc
        start='exec startplasma-x11'
        ;;
    esac
    chmod +x bin/*
    exec dbus-run-session sh -c "$start"
}

if ! [ -e "$joined" ] || ! in_desktop gdbus call --session -d org.freedesktop.DBus -o / -m org.freedesktop.DBus.GetId \
    >/dev/null 2>&1; then
    [ "${1:-}" != --end ] || exit 0
    rm -f "$joined" "$home/hands"
    install -d -m 1777 /tmp/.X11-unix
    install -m 644 "$(dirname "$0")/desktop_hands.py" "$home/hands.py"
    as_user env -i HOME="$home" USER="$user" LANG=C.UTF-8 XDG_RUNTIME_DIR="$home/run" LIBGL_ALWAYS_SOFTWARE=1 \
        PATH="$home/bin:$PATH" setsid bash -c "$(declare -f begin); begin $kind" >"$home/log" 2>&1 </dev/null &
    for _ in {1..120}; do [ -e "$joined" ] && break || sleep 0.5; done
    [ -e "$joined" ] || { echo "It didn't start; $home/log tells more" >&2 && exit 1; }
    sleep 3
    [[ $kind = plasma* ]] || in_desktop gdbus call --session -d org.gnome.Shell -o /org/gnome/Shell \
        -m org.gnome.Shell.Eval 'Main.overview.hide()' >/dev/null # it covers what programs show
fi

case ${1:-} in
'') ;;
--picture)
    rm -f "$home/picture.png"
    case $kind in
    gnome*)
        in_desktop gdbus call --session -d org.gnome.Shell.Screenshot -o /org/gnome/Shell/Screenshot \
            -m org.gnome.Shell.Screenshot.Screenshot true false "$home/picture.png" >/dev/null
        ;;
    plasma) in_desktop spectacle -bfno "$home/picture.png" ;;
    plasma-x11) in_desktop import -window root "$home/picture.png" ;;
    esac
    cp "$home/picture.png" "$2"
    ;;
--do) printf '%s\n' "${@:2}" >"$home/hands" ;;
--end)
    case $kind in
    gnome*) in_desktop gnome-session-quit --logout --no-prompt --force ;;
    *) in_desktop gdbus call --session -d org.kde.ksmserver -o /KSMServer -m org.kde.KSMServerInterface.logout 0 0 0 ;;
    esac >/dev/null
    sleep 5
    # What hasn't noticed.
    mapfile -t left < <(cat "$home/bus" && ps -o pid= -s "$(cat "$home/session")")
    as_user kill ${left[@]} 2>/dev/null || true
    rm -f "$joined"
    ;;
*)
    program=$1
    [ ! -f "$program" ] || program=$(realpath "$program")
    echo "key shift" >"$home/hands" # who starts a program is there
    in_desktop "$program" "${@:2}"
    ;;
esac
