"""Keyboard and mouse of a desktop that nobody sees. Each line that comes in is one movement:

    key alt+space        type some words        click 400 300        wait 0.3
"""
import os
import socket
import struct
import subprocess
import sys
import time

LEFT_BUTTON = 272
WIDTH, HEIGHT = 1440, 900
HELD = {"ctrl": 29, "shift": 42, "alt": 56, "super": 125}
# Keys by their numbers in the kernel, where letters and signs lie on the American keyboard.
KEYS = HELD | {"Escape": 1, "BackSpace": 14, "Tab": 15, "Return": 28, "space": 57, "Up": 103, "Down": 108, "F4": 62}
ROWS = {2: "1234567890-=", 16: "qwertyuiop[]", 30: "asdfghjkl;'", 41: "`", 43: "\\", 44: "zxcvbnm,./", 57: " "}
for first, row in ROWS.items():
    KEYS |= {sign: first + i for i, sign in enumerate(row)}
WITH_SHIFT = dict(zip('!@#$%^&*()_+:"<>?{}|~', "1234567890-=;',./[]\\`"))


class Gnome:
    """Mutter lets programs of its own session move things."""

    NAME = "org.gnome.Mutter.RemoteDesktop"

    def __init__(self):
        from gi.repository import Gio, GLib

        self.variant = GLib.Variant
        self.bus = Gio.bus_get_sync(Gio.BusType.SESSION)
        answer = self.bus.call_sync(
            self.NAME, "/org/gnome/Mutter/RemoteDesktop", self.NAME, "CreateSession", None, None, 0, -1, None)
        self.session = answer.unpack()[0]
        self.call("Start")

    def call(self, method, form="()", *arguments):
        self.bus.call_sync(self.NAME, self.session, self.NAME + ".Session", method, self.variant(form, arguments),
                           None, 0, -1, None)

    def key(self, number, is_down):
        self.call("NotifyKeyboardKeycode", "(ub)", number, is_down)

    def move(self, x, y):
        self.call("NotifyPointerMotionRelative", "(dd)", 5000, 5000)  # the only corner that does nothing
        self.call("NotifyPointerMotionRelative", "(dd)", x - WIDTH + 1, y - HEIGHT + 1)

    def button(self, is_down):
        self.call("NotifyPointerButton", "(ib)", LEFT_BUTTON, is_down)


class Plasma:
    """KWin has a protocol for it, org_kde_kwin_fake_input, which no toolkit speaks."""

    REGISTRY, ROUND, HANDS = 2, 3, 4

    def __init__(self):
        self.socket = socket.socket(socket.AF_UNIX)
        self.socket.connect(os.path.join(os.environ["XDG_RUNTIME_DIR"], os.environ["WAYLAND_DISPLAY"]))
        self.send(1, 1, struct.pack("I", self.REGISTRY))
        self.send(1, 0, struct.pack("I", self.ROUND))
        while (message := self.receive())[0] != self.ROUND:
            if message[0] == self.REGISTRY and b"org_kde_kwin_fake_input" in message[1]:
                self.send(self.REGISTRY, 0, message[1] + struct.pack("I", self.HANDS))  # the name comes as it goes
        self.send(self.HANDS, 0, self.text("hands") + self.text("tests"))

    @staticmethod
    def text(words):
        data = words.encode() + b"\0"
        return struct.pack("I", len(data)) + data + b"\0" * (-len(data) % 4)

    def send(self, thing, request, arguments):
        self.socket.sendall(struct.pack("II", thing, (8 + len(arguments)) << 16 | request) + arguments)

    def receive(self):
        thing, head = struct.unpack("II", self.socket.recv(8, socket.MSG_WAITALL))
        return thing, self.socket.recv((head >> 16) - 8, socket.MSG_WAITALL)

    def key(self, number, is_down):
        self.send(self.HANDS, 10, struct.pack("II", number, is_down))

    def move(self, x, y):
        self.send(self.HANDS, 9, struct.pack("ii", int(x * 256), int(y * 256)))

    def button(self, is_down):
        self.send(self.HANDS, 2, struct.pack("II", LEFT_BUTTON, is_down))


class X11:
    """xdotool does the same there. The display counts keys from 8, and a single digit is the key of that digit."""

    def __init__(self):
        self.tool = subprocess.Popen(["xdotool", "-"], stdin=subprocess.PIPE, text=True)

    def do(self, *words):
        print(*words, file=self.tool.stdin, flush=True)

    def key(self, number, is_down):
        self.do("keydown" if is_down else "keyup", "Escape" if number == KEYS["Escape"] else number + 8)

    def move(self, x, y):
        self.do("mousemove", int(x), int(y))

    def button(self, is_down):
        self.do("mousedown" if is_down else "mouseup", 1)


def press(*keys):
    for is_down, order in ((True, keys), (False, reversed(keys))):
        for key in order:
            hands.key(KEYS[key], is_down)
            time.sleep(0.01)


kind = sys.argv[1]
hands = X11() if kind.endswith("-x11") else Gnome() if kind == "gnome" else Plasma()
press("shift")  # programs have the keyboard only once there is one
while line := sys.stdin.readline():
    verb, _, rest = line.rstrip("\n").partition(" ")
    if verb == "key":
        press(*rest.split("+"))
    elif verb == "type":
        for sign in rest:
            key = WITH_SHIFT.get(sign, sign.lower())
            press(*["shift"] * (key != sign), key)
    elif verb == "click":
        hands.move(*map(float, rest.split()))
        hands.button(True)
        hands.button(False)
    elif verb == "wait":
        time.sleep(float(rest))
