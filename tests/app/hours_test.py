"""Works for some minutes in real programs, writes down how long in each document, and looks whether the program tells
the same, in the right project:

    tests/app/hours_test.py build/bin [MINUTES [FOLDER]]

A folder keeps the day, to go on with it later, as after switching the machine off.
"""
import collections
import contextlib
import http.server
import json
import pathlib
import random
import re
import shutil
import subprocess
import sys
import threading
import time

from desktop import Desktop, memory_of, missing, time_of, wait_until

MINUTES = int(sys.argv[2]) if len(sys.argv) > 2 else 10
FOLDER = pathlib.Path(sys.argv[3]).resolve() if len(sys.argv) > 3 else None
WORK_SECONDS = 900
BREAK_SECONDS = 200  # longer than what still counts as work
PAGES = {"/lamps": "Mending lamps", "/tides": "Tides of March"}


class Answer(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        title = PAGES.get(self.path)
        self.send_response(200 if title else 404)
        self.send_header("Content-Type", "text/html")
        self.end_headers()
        with contextlib.suppress(OSError):
            self.wfile.write(f"<title>{title}</title><h1>{title}</h1><p>Take the old wick out.".encode())

    def log_message(self, *_):
        pass


def write_files(desktop):
    home = desktop.home
    for name in ("lamp", "boat", "Documents"):
        (home / name).mkdir()
    for name, text in {"lamp/wick.py": "print('wick')\n", "lamp/README.md": "# Lamp\n", "boat/README.md": "# Boat\n",
                       "Documents/letter.txt": "Dear Ada\n",
                       "Documents/plan.txt": "Mend the lamp\n", "Documents/budget.csv": "oil,7\nwick,2\n",
                       "Documents/speech.html": "<title>Speech</title><h1>Speech</h1>"}.items():
        (home / name).write_text(text)
    pdf(home / "boat/manual.pdf", "How to sail")
    for project in ("lamp", "boat"):
        git = ["git", "-C", home / project, "-c", "user.name=Ada", "-c", "user.email=ada@example.org"]
        for command in (["init", "-q"], ["add", "."], ["commit", "-qm", "First light"]):
            desktop.run(*git, *command)
    pdf(home / "Documents/tides.pdf", "High water at noon")
    pdf(home / "Documents/charts.pdf", "Depths of the bay")


def pdf(path, text):
    """The smallest file that viewers take."""
    stream = f"BT /F1 24 Tf 72 700 Td ({text}) Tj ET"
    objects = ["<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>",
               f"<</Length {len(stream)}>>stream\n{stream}\nendstream", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"]
    body, places = "%PDF-1.4\n", []
    for number, content in enumerate(objects, 1):
        places.append(len(body))
        body += f"{number} 0 obj{content}endobj\n"
    table = "".join(f"{place:010} 00000 n \n" for place in places)
    path.write_text(f"{body}xref\n0 6\n0000000000 65535 f \n{table}trailer<</Size 6/Root 1 0 R>>\nstartxref\n{len(body)}\n%%EOF")


def windows(desktop, port):
    """What each window shows, with its project, the words in its title, and how it is opened."""
    home, chromium = desktop.home, ["--no-sandbox", "--no-first-run", "--password-store=basic"]
    return [
        (("wick.py", "lamp"), "wick.py", ["mousepad", home / "lamp/wick.py"]),
        (("letter.txt", None), "letter.txt", ["gnome-text-editor", "-s", home / "Documents/letter.txt"]),
        (("plan.txt", None), "plan.txt", ["kate", home / "Documents/plan.txt"]),
        (("README.md", "lamp"), "lamp/README.md", ["featherpad", home / "lamp/README.md"]),
        (("README.md", "boat"), "README.md.*gedit", ["gedit", home / "boat/README.md"]),
        (("budget.csv", None), "budget", ["localc", "--norestore", "--nologo", "--infilter=CSV:44,34,76,1",
                                          home / "Documents/budget.csv"]),
        (("tides.pdf", None), "tides.pdf", ["atril", home / "Documents/tides.pdf"]),
        (("charts.pdf", None), "charts.pdf", ["evince", home / "Documents/charts.pdf"]),
        (("/lamps", None), "Mending lamps", ["firefox-esr", "--profile", home / "firefox",
                                             f"http://127.0.0.1:{port}/lamps"]),
        (("/tides", None), "Tides of March", ["chromium", *chromium, f"--user-data-dir={home}/chromium",
                                              f"http://127.0.0.1:{port}/tides"]),
        (("manual.pdf", "boat"), "manual.pdf", ["chromium", *chromium, f"--user-data-dir={home}/reader",
                                                f"file://{home}/boat/manual.pdf"]),
        (("terminal", "lamp"), "ada@box", ["xterm", "-T", "ada@box: ~/lamp"]),
    ]


def told(desktop):
    """Seconds by document and project, as the program has noted them."""
    answer = desktop.run(desktop.bin / "vembra-call", desktop.home / "memory.db", "get_today_sessions")
    seconds = collections.Counter()
    for session in json.loads(answer):
        path, address = session["filePath"], session["browserUrl"]
        name = path.split("/")[-1] if path else re.sub("^.*:[0-9]+", "", address) if address else None
        name = name or ("terminal" if session["appName"] == "xterm" else session["windowTitle"])
        seconds[name, session["projectName"]] += session["durationSeconds"]
    return seconds


def write(desktop, document):
    """What somebody does to a text, so that its title changes for a while."""
    if document in ("wick.py", "README.md", "letter.txt", "plan.txt"):
        desktop.run("xdotool", "type", "oil ")
        time.sleep(3)
        desktop.press("ctrl+s")


def work(desktop, opened, end, truth):
    """Goes from window to window like somebody who has a lot to do."""
    while time.monotonic() < end:
        document, title = random.choice(opened)
        desktop.find(title, "windowactivate", "--sync")
        start = time.monotonic()
        write(desktop, document[0])
        stay = min(random.choice((15, 40, 90, 200)), max(end - start, 1))
        while time.monotonic() - start < stay:
            desktop.run("xdotool", "mousemove_relative", "--", random.choice((-3, 3)), random.choice((-2, 2)))
            time.sleep(1)
        truth[document] += time.monotonic() - start


def load_day(desktop):
    """What was worked and told in this folder until it was written down last."""
    file = desktop.home / "day.json"
    kept = json.loads(file.read_text()) if file.exists() else [[], []]
    return [collections.Counter({(name, project): seconds for name, project, seconds in part}) for part in kept]


def save_day(desktop, *parts):
    (desktop.home / "day.json").write_text(json.dumps([[[*place, part[place]] for place in part] for part in parts]))


def compare(truth, seconds):
    """Prints both, and gives how many differ."""
    wrong = 0
    for document in sorted({*truth, *seconds}, key=lambda place: -truth[place]):
        is_right = abs(truth[document] - seconds[document]) <= max(0.05 * truth[document], 16)
        wrong += not is_right
        name, project = document
        print(f"{'' if is_right else 'WRONG':6}{name:30}{project or '':10}{truth[document]:7.0f} s worked "
              f"{seconds[document]:7.0f} s told")
    return wrong


if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Answer)
threading.Thread(target=server.serve_forever, daemon=True).start()
with Desktop(sys.argv[1], home=FOLDER) as desktop:
    del desktop.environment["NO_AT_BRIDGE"]
    if not (desktop.home / "lamp").exists():
        write_files(desktop)
        (desktop.home / "firefox").mkdir()
    desktop.run(desktop.bin / "vembra-call", desktop.home / "memory.db", "set_content_capture_mode",
                '{"mode": "fullDeepMemory"}')
    program = desktop.start([desktop.bin / "vembra", "--autostart"], stderr=subprocess.DEVNULL)
    opened = []
    for document, title, command in windows(desktop, server.server_port):
        if shutil.which(command[0]):
            desktop.start(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
            try:
                wait_until(lambda title=title: desktop.shows(title))
                opened.append((document, title))
            except LookupError:
                print(f"{command[0]} shows no {title}", flush=True)
    time.sleep(20)  # what is just starting comes to the front by itself
    truth, told_before = load_day(desktop)
    before = told(desktop)  # what nobody wrote down
    before.subtract(told_before)
    end = time.monotonic() + MINUTES * 60
    while time.monotonic() < end:
        work(desktop, opened, min(end, time.monotonic() + WORK_SECONDS), truth)
        time.sleep(BREAK_SECONDS)
        seconds = told(desktop)
        seconds.subtract(before)
        wrong = compare(truth, seconds)
        save_day(desktop, truth, seconds)
        print("Megabytes:", memory_of(program), "seconds of a processor:", time_of(program), flush=True)
    sys.exit(wrong > 0)
