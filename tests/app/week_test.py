"""Uses the window as much as somebody does in a week, in minutes, and looks whether it lasts:

    tests/app/week_test.py build/bin [CALLS OPENINGS]
"""
import os
import pathlib
import signal
import sys

from desktop import Desktop, missing, processes_of, wait_until

ROOT = pathlib.Path(__file__).resolve().parents[2]
PACKAGES = ROOT / "web/node_modules"
DOCUMENTS = [*PACKAGES.rglob("*.md"), *PACKAGES.rglob("*.h")][:160]  # real ones, in many languages; some are alike
WINDOW = "Vembra — Personal"
COMPANION = "Vembra Companion"
CALLS, OPENINGS = map(int, sys.argv[2:] or (100_000, 500))

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)

CALL_MANY = """
const [count] = arguments;
const AT_ONCE = 20;
const call = () => webkit.messageHandlers.program.postMessage(
    { key: program.key, id: ++globalThis.lastId, command: "get_content_capture_mode", arguments: "{}" });
globalThis.lastId ??= 0;
return (async () => {
    for (let done = 0; done < count; done += AT_ONCE) await Promise.all(Array.from({ length: AT_ONCE }, call));
    return globalThis.lastId;
})();"""

# Opens the document beneath the one that is open, and waits until it is drawn.
OPEN_NEXT = """
const rows = [...document.querySelectorAll("main li button.row")];
const next = rows[rows.findIndex(row => row.hasAttribute("aria-current")) + 1];
next?.scrollIntoView({ block: "center" });
next?.click();
const frame = () => new Promise(requestAnimationFrame);
return (async () => {
    while (next && !next.hasAttribute("aria-current")) await frame();
    await frame();
    return Boolean(next);
})();"""


def call_often(page):
    for done in range(0, CALLS, 1000):
        assert page.run(CALL_MANY, 1000) == done + 1000


def open_every_document(page):
    page.click("Memory")
    page.find("main li button.row")
    kept = len(page.call("get_recent_document_artifacts", limit=10_000))
    assert kept > 100, kept
    opened = 0
    while page.run(OPEN_NEXT):
        opened += 1
    assert opened == kept, (opened, kept)


def use_companion(desktop, times):
    """Closes the window, opens and closes the question that its button leads to, and brings the window back."""
    width = lambda: (desktop.place_of(COMPANION) or (0, 0, 0))[2]
    desktop.press("alt+F4")
    wait_until(lambda: desktop.shows(COMPANION))
    for _ in range(times):
        left, top, size, _ = desktop.place_of(COMPANION)
        desktop.run("xdotool", "mousemove", left + size // 2, top + size // 2, "click", 1)
        wait_until(lambda: width() > size)
        # Its page closes it, as soon as it is there.
        wait_until(lambda: (desktop.press("Escape"), width() == size)[1])
    desktop.run(desktop.bin / "vembra")
    wait_until(lambda: desktop.shows(WINDOW))


def end_page_process(page):
    for number, name in processes_of(page.program).items():
        if name.startswith("WebKitWebProc"):
            os.kill(number, signal.SIGKILL)


with Desktop(sys.argv[1]) as desktop:
    desktop.remember(*DOCUMENTS)
    page = desktop.open_window()
    page.click("Skip")
    call_often(page)
    open_every_document(page)
    for done in range(0, OPENINGS, 10):  # a window that is closed for long gives its page back
        use_companion(desktop, min(10, OPENINGS - done))
    page.run("globalThis.isSame = true")  # nothing until here took the page away

    # One whose process ends comes back where it was.
    end_page_process(page)
    page.reconnect()
    page.find("main li button.row")
    assert page.run("return [location.hash, globalThis.isSame].join()") == "#memory,"
