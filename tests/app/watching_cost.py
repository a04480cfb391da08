"""Tells how much processor time a whole desktop needs with the program beside a busy page, compared with the same
desktop without it:

    tests/app/watching_cost.py build/bin [ROUNDS SECONDS [BROWSER|PAGE...]]

All desktops run at the same time, so that what else this machine does slows them alike. On one of them the browser was
asked for its page once, and then nobody watches: what that costs is the browser's own.
"""
import contextlib
import ctypes
import functools
import http.server
import multiprocessing
import os
import statistics
import subprocess
import sys
import threading
import time
import types

from desktop import Desktop, missing, time_of, wait_until

SENTENCE = "The keeper of the lamp counts the ships that pass the point, and writes each one down. "
ARTICLE = "".join(f"<h2>Part {n}</h2>" + f"<p>{SENTENCE * 4}<a href='#{n}'>More</a></p>" * 8 for n in range(60))
PAGES = {
    "clock": f"""<style>@keyframes turn {{ to {{ transform: rotate(360deg) }} }}
        #wheel {{ width: 200px; height: 200px; background: linear-gradient(red, blue);
            animation: turn 4s linear infinite }}
        </style><div id=wheel></div><p id=clock></p>{ARTICLE}
        <script>setInterval(() => {{ clock.textContent = new Date().toLocaleTimeString() }}, 1000)</script>""",
    "film": f"""<canvas id=film width=800 height=450></canvas>{ARTICLE}<script>
        const picture = film.getContext("2d");
        (function draw(time = 0) {{
            picture.fillStyle = "#024";
            picture.fillRect(0, 0, 800, 450);
            for (let n = 0; n < 300; ++n) {{
                picture.fillStyle = `hsl(${{n * 7 + time / 16}} 80% 60%)`;
                picture.fillRect(400 + Math.sin(time / 800 + n) * 350, 225 + Math.cos(time / 640 + n * 2) * 200, 9, 9);
            }}
            requestAnimationFrame(draw);
        }})()</script>""",
    "chat": f"""<div id=lines style="height: 700px; overflow: auto"></div><script>
        let count = 0;
        function add() {{
            const line = document.createElement("div");
            line.innerHTML = `<b>Keeper ${{count % 7}}</b> <p>{SENTENCE * 2}${{++count}}`;
            lines.append(line);
            if (lines.children.length > 300) lines.firstChild.remove();
            lines.scrollTop = 1e9;
        }}
        while (count < 200) add();
        setInterval(add, 500)</script>""",
    "table": f"""<div id=box style="height: 700px; overflow: auto"><table>{"".join(
        "<tr>" + "".join(f"<td>Ship {row * 9 + cell}</td>" for cell in range(10)) + "</tr>" for row in range(1500))}
        </table></div><script>
        (function scroll() {{
            box.scrollTop = (box.scrollTop + 4) % 30000;
            requestAnimationFrame(scroll);
        }})()</script>""",
    "editor": f"""<div id=text contenteditable style="height: 600px; overflow: auto">{
        f"<p>{SENTENCE * 4}</p>" * 60}</div><script>
        text.focus();
        getSelection().collapse(text.children[3], 1);
        let count = 0;
        setInterval(() => document.execCommand("insertText", false, "{SENTENCE}"[count++ % {len(SENTENCE)}]), 125)
        </script>""",
    # 200 changes a second, as no page has them that people read.
    "numbers": f"""{ARTICLE}<table>{("<tr>" + "<td>0</td>" * 8 + "</tr>") * 20}</table><script>
        const cells = document.querySelectorAll("td");
        let count = 0;
        setInterval(() => {{
            for (let n = 0; n < 10; ++n) cells[(count * 7 + n) % cells.length].textContent = ++count;
        }}, 50)</script>""",
}
WAYS = ("alone", "asked once", "watched")


class Answer(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response(200)
        self.send_header("Content-Type", "text/html; charset=utf-8")
        self.end_headers()
        with contextlib.suppress(OSError):
            page = PAGES.get(self.path[1:], "")
            self.wfile.write(f"<!DOCTYPE html><title>Harbour news</title><h1>Harbour news</h1>{page}".encode())

    def log_message(self, *_):
        pass


def measure(way, browser, address, seconds, all_are_ready, results):
    ctypes.CDLL(None).prctl(36, 1)  # what a program leaves behind is this process's own, and is counted
    quiet = {"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
    with Desktop(sys.argv[1]) as desktop:
        del desktop.environment["NO_AT_BRIDGE"]
        if way == "asked once":
            desktop.start([desktop.bin / "seen", 40], **quiet)
        if way == "watched":
            subprocess.run([desktop.bin / "vembra-call", desktop.home / "memory.db", "set_content_capture_mode",
                            '{"mode": "fullDeepMemory"}'], env=desktop.environment, check=True, **quiet)
            desktop.start([desktop.bin / "vembra", "--autostart"], **quiet)
        time.sleep(5)
        profile = desktop.home / "browser"
        profile.mkdir()
        desktop.start({"firefox-esr": ["firefox-esr", "--profile", profile, address],
                       "chromium": ["chromium", "--no-sandbox", "--no-first-run", "--password-store=basic",
                                    f"--user-data-dir={profile}", address]}[browser], **quiet)
        wait_until(functools.partial(desktop.shows, "Harbour news"))
        time.sleep(40)
        all_are_ready.wait(180)
        tree = types.SimpleNamespace(pid=os.getpid())
        before = sum(time_of(tree).values())
        for _ in range(seconds):
            desktop.run("xdotool", "mousemove_relative", "--", 3, 2)  # somebody is there
            time.sleep(1)
        results[way] = sum(time_of(tree).values()) - before
        all_are_ready.wait(180)


def compare(browser, page, seconds, port):
    with multiprocessing.Manager() as manager:
        results = manager.dict()
        all_are_ready = multiprocessing.Barrier(len(WAYS))
        address = f"http://127.0.0.1:{port}/{page}"
        desktops = [multiprocessing.Process(target=measure,
                                            args=(way, browser, address, seconds, all_are_ready, results))
                    for way in WAYS]
        for desktop in desktops:
            desktop.start()
        for desktop in desktops:
            desktop.join()
        return [results[way] / seconds for way in WAYS]


def main():
    if missing():
        sys.exit(f"These programs aren't installed: {', '.join(missing())}")
    rounds, seconds = map(int, sys.argv[2:4] or (3, 60))
    chosen = sys.argv[4:]
    browsers = [name for name in ("firefox-esr", "chromium") if name in chosen] or ["firefox-esr", "chromium"]
    pages = [name for name in PAGES if name in chosen] or list(PAGES)
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Answer)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    print("Percent of one processor:          alone  asked once      watched", flush=True)
    for browser in browsers:
        for page in pages:
            found = [compare(browser, page, seconds, server.server_port) for _ in range(rounds)]
            alone, asked, watched = (100 * statistics.median(way) for way in zip(*found, strict=True))
            more = [100 * (statistics.median(times[way] / times[0] for times in found) - 1) for way in (1, 2)]
            print(f"{browser:12} {page:20} {alone:6.1f} {asked:6.1f} {more[0]:+3.0f} % {watched:6.1f} "
                  f"{more[1]:+3.0f} %", flush=True)
    server.shutdown()


if __name__ == "__main__":
    main()
