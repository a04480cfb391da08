"""A desktop of its own, with the program on it, that a test or a script can use like a person: a display that nobody
sees, a session bus, a fresh home. All of it ends with the `with` block."""
import contextlib
import http.client
import json
import os
import pathlib
import re
import shutil
import signal
import socket
import struct
import subprocess
import tempfile
import time
import zlib

ELEMENT = "element-6066-11e4-a52e-4f735466cecf"
NEEDED = ("Xvfb", "dbus-daemon", "openbox", "xdotool", "xterm", "gdbus", "WebKitWebDriver")
BIN = pathlib.Path(__file__).resolve().parents[2] / "build" / "bin"

# Pictures look alike on every machine that has this font.
FONTS = """<?xml version="1.0"?><fontconfig><include>/etc/fonts/fonts.conf</include>
<match target="pattern"><test name="family"><string>system-ui</string></test>
<edit name="family" mode="prepend" binding="strong"><string>Inter</string></edit></match></fontconfig>"""

# A window manager that leaves all keys but one to the programs, and all room to their windows.
KEYS = """<openbox_config xmlns="http://openbox.org/3.4/rc"><keyboard>
<keybind key="A-F4"><action name="Close"/></keybind></keyboard>
<theme><keepBorder>no</keepBorder></theme>
<applications><application class="*"><decor>no</decor></application></applications></openbox_config>"""


def missing():
    return [name for name in NEEDED if not shutil.which(name)]


class Desktop:
    def __init__(self, bin_folder=BIN, size=(1440, 900), dark=False, language="en_GB", home=None):
        self.bin = pathlib.Path(bin_folder)
        self.size = size
        self.dark = dark
        self.language = language
        self.home = home  # one that stays; None for a fresh one

    def __enter__(self):
        self.stack = contextlib.ExitStack()
        self.home = pathlib.Path(
            self.home or self.stack.enter_context(tempfile.TemporaryDirectory(prefix="vembra-desktop-")))
        self.configure("gtk-3.0/settings.ini", f"[Settings]\ngtk-application-prefer-dark-theme = {int(self.dark)}\n")
        self.configure("fontconfig/fonts.conf", FONTS)
        self.configure("openbox/rc.xml", KEYS)
        run = self.stack.enter_context(tempfile.TemporaryDirectory(prefix="vembra-run-", ignore_cleanup_errors=True))
        self.environment = {
            "PATH": os.environ["PATH"], "HOME": str(self.home), "XDG_RUNTIME_DIR": run,
            "VEMBRA_DB_PATH": str(self.home / "memory.db"), "HF_HUB_OFFLINE": "1", "NO_AT_BRIDGE": "1",
            "LANG": "C.UTF-8", "LANGUAGE": self.language, "VEMBRA_LOG": os.environ.get("VEMBRA_LOG", "info"),
            "LSAN_OPTIONS": os.environ.get("LSAN_OPTIONS", ""),
        }
        display = self.start(["Xvfb", "-displayfd", "1", "-screen", "0", f"{self.size[0]}x{self.size[1]}x24",
                              "-fbdir", self.home, "-nolisten", "tcp"],
                             stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.environment["DISPLAY"] = f":{display.stdout.readline().decode().strip()}"
        bus = self.start(["dbus-daemon", "--session", "--nofork", "--print-address=1"],
                         stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.environment["DBUS_SESSION_BUS_ADDRESS"] = bus.stdout.readline().decode().strip()
        self.start(["openbox"], stderr=subprocess.DEVNULL)
        return self

    def __exit__(self, *error):
        self.stack.close()

    def start(self, command, **options):
        """Starts a program in a group of its own, which is ended with the desktop."""
        process = subprocess.Popen([str(part) for part in command], env=self.environment, start_new_session=True,
                                   **options)
        self.stack.callback(end, process)
        return process

    def run(self, *command):
        """What a program prints that ends by itself."""
        return subprocess.run([str(part) for part in command], env=self.environment, check=True, text=True,
                              stdout=subprocess.PIPE).stdout

    def press(self, keys):
        self.run("xdotool", "key", keys)

    def place_of(self, title):
        """Left, top, width and height of the window of this title, as soon as it is in sight."""
        def look():
            place = dict(line.split("=") for line in self.find(title, "getwindowgeometry", "--shell").splitlines())
            return tuple(int(place[name]) for name in ("X", "Y", "WIDTH", "HEIGHT"))
        return until(look, KeyError)

    def screenshot(self, path):
        """Writes the whole screen as a PNG, out of the memory that the display draws in."""
        width, height = self.size
        self.run("xdotool", "mousemove", width, height)
        memory = (self.home / "Xvfb_screen0").read_bytes()
        header = struct.unpack(">25I", memory[:100])
        start, line = header[0] + 12 * header[19], header[12]
        rows = b""
        for y in range(height):
            row = memory[start + y * line:][:4 * width]
            colours = bytearray(3 * width)
            colours[0::3], colours[1::3], colours[2::3] = row[2::4], row[1::4], row[0::4]
            rows += b"\0" + colours
        about = struct.pack(">2I5B", width, height, 8, 2, 0, 0, 0)
        parts = [(b"IHDR", about), (b"IDAT", zlib.compress(rows, 9)), (b"IEND", b"")]
        pathlib.Path(path).write_bytes(b"\x89PNG\r\n\x1a\n" + b"".join(
            struct.pack(">I", len(data)) + name + data + struct.pack(">I", zlib.crc32(name + data))
            for name, data in parts))

    def find(self, title, *then):
        """What xdotool tells of the window of this title; nothing when none is in sight."""
        found = subprocess.run(["xdotool", "search", "--onlyvisible", "--name", title, *then], env=self.environment,
                               text=True, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        return found.stdout

    def active(self):
        """The title of the window that has the keyboard."""
        found = subprocess.run(["xdotool", "getactivewindow", "getwindowname"], env=self.environment, text=True,
                               stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        return found.stdout.strip()

    def shows(self, title):
        return bool(self.find(title))

    def configure(self, name, text):
        path = self.home / ".config" / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text)

    def remember(self, *files):
        """Stores documents before the program starts."""
        environment = self.environment | {"DBUS_SESSION_BUS_ADDRESS": "disabled:"}
        subprocess.run([self.bin / "remember", *files], env=environment, check=True, stdout=subprocess.DEVNULL,
                       stderr=subprocess.DEVNULL)

    def live(self, days):
        """Fills the memory with the days of a list."""
        subprocess.run([self.bin / "work-days", days], env=self.environment, check=True)

    def open_window(self, *arguments):
        """Starts the program and gives its page."""
        return Page(self, arguments)


def end(process):
    with contextlib.suppress(ProcessLookupError):
        os.killpg(process.pid, signal.SIGTERM)
    try:
        process.wait(5)
    except subprocess.TimeoutExpired:
        os.killpg(process.pid, signal.SIGKILL)
        process.wait()


def processes_of(program):
    """The program's own process and all that it started, by their number, with their names."""
    parents, names = {}, {}
    for status in pathlib.Path("/proc").glob("[0-9]*/stat"):
        with contextlib.suppress(OSError):  # it has just ended
            number, name, _, parent = re.match(r"(\d+) \((.*)\) (\S) (\d+)", status.read_text(), re.DOTALL).groups()
            parents[int(number)], names[int(number)] = int(parent), name
    found = {program.pid}
    while more := {number for number, parent in parents.items() if parent in found} - found:
        found |= more
    return {number: names[number] for number in found if number in names}


def memory_of(program):
    """In megabytes, of the program and its pages. What they share counts once."""
    sizes = {}
    for number, name in processes_of(program).items():
        with contextlib.suppress(OSError):
            pages = pathlib.Path(f"/proc/{number}/smaps_rollup").read_text()
            sizes[name] = sizes.get(name, 0) + int(re.search(r"Pss: +(\d+)", pages)[1]) // 1024
    return sizes


def time_of(program):
    """Seconds of processor time that the program and all that it started have used, by their names."""
    times = {}
    for number, name in processes_of(program).items():
        with contextlib.suppress(OSError):
            fields = pathlib.Path(f"/proc/{number}/stat").read_text().rsplit(") ", 1)[1].split()
            times[name] = times.get(name, 0) + sum(map(int, fields[11:13])) / os.sysconf("SC_CLK_TCK")
    return times


def free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]


class Page:
    """The page in the program's window, through its web driver."""

    def __init__(self, desktop, arguments):
        self.desktop = desktop
        port = free_port()
        self.reconnect = lambda: until(lambda: self.connect(desktop, port), OSError, patience=30)
        desktop.environment["WEBKIT_INSPECTOR_SERVER"] = f"127.0.0.1:{port}"
        self.program = desktop.start([desktop.bin / "vembra", "--automation", *arguments])
        del desktop.environment["WEBKIT_INSPECTOR_SERVER"]
        until(lambda: socket.create_connection(("127.0.0.1", port)).close(), OSError, patience=30)
        self.reconnect()

    def connect(self, desktop, inspected):
        """A program that is still starting may listen already, and not answer."""
        port = free_port()
        driver = desktop.start(["WebKitWebDriver", f"--port={port}", f"--target=127.0.0.1:{inspected}"])
        self.base = ""
        self.driver = http.client.HTTPConnection("127.0.0.1", port, timeout=3)
        try:
            until(self.driver.connect, OSError)
            self.base = "/session/" + self.request("POST", "/session", {"capabilities": {}})["sessionId"]
        except OSError:
            end(driver)
            raise
        self.driver.sock.settimeout(120)  # a machine that builds beside it is slow

    def request(self, method, path, body=None):
        data = None if body is None else json.dumps(body)
        self.driver.request(method, self.base + path, data, {"Content-Type": "application/json"})
        answer = self.driver.getresponse()
        value = json.load(answer)["value"]
        if answer.status != 200:
            raise LookupError(value["message"])
        return value

    def run(self, script, *arguments):
        return self.request("POST", "/execute/sync", {"script": script, "args": arguments})

    def call(self, command, **arguments):
        """What one of the program's commands answers to the page."""
        return json.loads(self.run("""
            const [command, args] = arguments;
            return webkit.messageHandlers.program.postMessage({ key: program.key, id: 1, command, arguments: args });
            """, command, json.dumps(arguments)))

    def find(self, words):
        """The innermost element in sight that shows these words, or that CSS finds."""
        return until(lambda: self.look(words), LookupError)

    def look(self, words):
        found = self.run("""
            const [words] = arguments;
            const seen = element => element.checkVisibility();
            const named = [...document.querySelectorAll("a, button, input, textarea, label, h1, h2, p, li, span, mark")]
                .filter(element => seen(element) && (element.textContent.trim() === words
                    || element.getAttribute("aria-label") === words || element.placeholder === words));
            try { return named.at(-1) ?? document.querySelector(words); } catch { return null; }""", words)
        if not found:
            raise LookupError(f"Nothing shows {words!r} in:\n{self.text()}")
        return found[ELEMENT]

    def text(self):
        return self.run("return document.body.innerText")

    def act(self, words, action, body):
        # The page may have replaced the element since it was found; then nothing has happened yet.
        until(lambda: self.request("POST", f"/element/{self.look(words)}/{action}", body), LookupError)

    def click(self, words):
        self.act(words, "click", {})

    def write(self, words, text):
        self.act(words, "value", {"text": text})

    def waits_for(self, words):
        """Waits until the page shows these words anywhere."""
        def look():
            if words not in self.text():
                raise LookupError(f"{words!r} isn't in:\n{self.text()}")
        until(look, LookupError)

    def screenshot(self, path):
        """What the user sees of it. The driver's own pictures wait for a graphics card."""
        self.desktop.screenshot(path)


class Tray:
    """The icons of programs, and their menus."""

    def __init__(self, desktop):
        self.desktop = desktop
        self.host = desktop.start([desktop.bin / "tray-host"], stdout=subprocess.PIPE, text=True)

    def wait_for_icon(self):
        self.name = self.host.stdout.readline().strip()

    def call(self, place, method, *arguments):
        return self.desktop.run("gdbus", "call", "--session", "--dest", self.name, "--object-path", place, "--method",
                                method, "--", *arguments)

    def click(self):
        self.call("/StatusNotifierItem", "org.kde.StatusNotifierItem.Activate", 0, 0)

    def choose(self, label):
        menu = self.call("/MenuBar", "com.canonical.dbusmenu.GetLayout", 0, -1, "[]")
        entry = re.search(r"\((\d+), \{[^}]*'label': <'" + re.escape(label), menu)
        with contextlib.suppress(subprocess.CalledProcessError):  # a program that quits may not answer any more
            self.call("/MenuBar", "com.canonical.dbusmenu.Event", entry[1], "clicked", "<0>", 0)


def wait_until(condition):
    def check():
        if not condition():
            raise LookupError("What was waited for didn't happen")
    until(check, LookupError)


def until(attempt, *errors, patience=60):
    """What the attempt gives, as soon as it doesn't fail any more."""
    last = time.monotonic() + patience
    while True:
        try:
            return attempt()
        except errors:
            if time.monotonic() > last:
                raise
            time.sleep(0.02)
