"""Keyboard and mouse of a GNOME that nobody sees. Each line that comes in is one movement:

    key alt+space        type some words        click 400 300
"""
import sys
import time

import gi

gi.require_version("Gdk", "3.0")
from gi.repository import Gdk, Gio, GLib  # noqa: E402

MODIFIERS = {"alt": "Alt_L", "ctrl": "Control_L", "shift": "Shift_L", "super": "Super_L"}
LEFT_BUTTON = 272
WIDTH, HEIGHT = 1440, 900
NAME = "org.gnome.Mutter.RemoteDesktop"
bus = Gio.bus_get_sync(Gio.BusType.SESSION)


def call(path, interface, method, arguments=None):
    return bus.call_sync(NAME, path, interface, method, arguments, None, 0, -1, None)


session = call("/org/gnome/Mutter/RemoteDesktop", NAME, "CreateSession").unpack()[0]


def move(method, form="()", *arguments):
    call(session, NAME + ".Session", method, GLib.Variant(form, arguments))
    time.sleep(0.02)


def press(*names):
    keys = [Gdk.keyval_from_name(MODIFIERS.get(name, name)) for name in names]
    for key in keys:
        move("NotifyKeyboardKeysym", "(ub)", key, True)
    for key in reversed(keys):
        move("NotifyKeyboardKeysym", "(ub)", key, False)


move("Start")
press("Shift_L")  # programs have the keyboard only once there is one
while line := sys.stdin.readline():
    verb, _, rest = line.rstrip("\n").partition(" ")
    if verb == "key":
        press(*rest.split("+"))
    elif verb == "type":
        for letter in rest:
            press(Gdk.keyval_name(Gdk.unicode_to_keyval(ord(letter))))
    elif verb == "click":
        x, y = map(float, rest.split())
        move("NotifyPointerMotionRelative", "(dd)", 5000, 5000)  # the only corner that does nothing
        move("NotifyPointerMotionRelative", "(dd)", x - WIDTH + 1, y - HEIGHT + 1)
        move("NotifyPointerButton", "(ib)", LEFT_BUTTON, True)
        move("NotifyPointerButton", "(ib)", LEFT_BUTTON, False)
