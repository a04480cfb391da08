"""Tells how much processor time a whole desktop needs with the program beside a busy page, compared with the same
desktop without it:

    tests/app/watching_cost.py build/bin [ROUNDS SECONDS]
"""
import contextlib
import functools
import http.server
import os
import statistics
import subprocess
import sys
import threading
import time
import types

from desktop import Desktop, missing, time_of, wait_until

ROUNDS, SECONDS = map(int, sys.argv[2:4] or (3, 60))
SENTENCE = "The keeper of the lamp counts the ships that pass the point, and writes each one down. "
# An article of some length, under which people write and numbers change all the time.
PAGE = f"""<!DOCTYPE html><title>Harbour news</title><h1>Harbour news</h1>
{"".join(f"<h2>Part {n}</h2>" + f"<p>{SENTENCE * 4}<a href='#{n}'>More</a></p>" * 8 for n in range(60))}
<table>{"".join("<tr>" + "<td>0</td>" * 8 + "</tr>" for _ in range(20))}</table><ul></ul>
<script>
const cells = document.querySelectorAll("td"), list = document.querySelector("ul");
let count = 0;
setInterval(() => {{
    for (let n = 0; n < 10; ++n) cells[(count * 7 + n) % cells.length].textContent = ++count;
    if (count % 500 === 0) {{
        const line = document.createElement("li");
        line.textContent = "Ship " + count + " passes.";
        list.append(line);
        if (list.children.length > 50) list.firstChild.remove();
    }}
}}, 50);
</script>"""


class Answer(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response(200)
        self.send_header("Content-Type", "text/html; charset=utf-8")
        self.end_headers()
        with contextlib.suppress(OSError):
            self.wfile.write(PAGE.encode())

    def log_message(self, *_):
        pass


def measure(browser, watch, port):
    with Desktop(sys.argv[1]) as desktop:
        del desktop.environment["NO_AT_BRIDGE"]
        if watch == "read":
            desktop.run("gdbus", "call", "--session", "-d", "org.a11y.Bus", "-o", "/org/a11y/bus", "-m",
                        "org.freedesktop.DBus.Properties.Set", "org.a11y.Status", "IsEnabled", "<true>")
        if watch == "watched":
            subprocess.run([desktop.bin / "vembra-call", desktop.home / "memory.db", "set_content_capture_mode",
                            '{"mode": "full_deep_memory"}'], env=desktop.environment, check=True,
                           stdout=subprocess.DEVNULL)
            desktop.start([desktop.bin / "vembra", "--autostart"])
            time.sleep(5)
        address = f"http://127.0.0.1:{port}/"
        profile = desktop.home / "browser"
        profile.mkdir()
        desktop.start({"firefox-esr": ["firefox-esr", "--profile", profile, address],
                       "chromium": ["chromium", "--no-sandbox", "--no-first-run", "--password-store=basic",
                                    f"--user-data-dir={profile}", address]
                       }[browser], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        wait_until(functools.partial(desktop.shows, "Harbour news"))
        time.sleep(15)
        before = time_of(types.SimpleNamespace(pid=os.getpid()))
        # Somebody reads: now and then the mouse moves, and the page.
        for _ in range(SECONDS):
            desktop.run("xdotool", "mousemove_relative", "--", 3, 2, "click", 5)
            time.sleep(1)
        after = time_of(types.SimpleNamespace(pid=os.getpid()))
        return {name: seconds - before.get(name, 0) for name, seconds in after.items()}


if missing():
    sys.exit(f"These programs aren't installed: {', '.join(missing())}")
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Answer)
threading.Thread(target=server.serve_forever, daemon=True).start()
for browser in sys.argv[4:] or ("firefox-esr", "chromium"):
    totals = {"alone": [], "read": [], "watched": []}
    for _ in range(ROUNDS):
        for watch, found in totals.items():
            times = measure(browser, watch, server.server_port)
            found.append(sum(times.values()))
            most = sorted(times.items(), key=lambda time: -time[1])[:6]
            print(f"{browser} {watch:8} {found[-1]:6.2f} s  "
                  + ", ".join(f"{name} {seconds:.2f}" for name, seconds in most), flush=True)
    alone, read, watched = map(statistics.median, totals.values())
    print(f"{browser}: {100 * (read / alone - 1):.0f} % more when it tells programs what it shows, "
          f"{100 * (watched / alone - 1):.0f} % with the program")
