"""Uses the window as much as somebody does in a week, in minutes, and looks whether it lasts:

    tests/app/week_test.py build/bin [CALLS OPENINGS]
"""
import os
import pathlib
import signal
import sys
import time

from desktop import Desktop, Tray, memory_of, missing, processes_of, wait_until

ROOT = pathlib.Path(__file__).resolve().parents[2]
PACKAGES = ROOT / "web/node_modules"
DOCUMENTS = [*PACKAGES.rglob("*.md"), *PACKAGES.rglob("*.h")][:160]  # real ones, in many languages; some are alike
WINDOW = "Vembra — Personal"
COMPANION = "Vembra Companion"
SPOTLIGHT = "Vembra — Ask"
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


def open_every_document(page):
    page.click("Memory")
    page.find("main li button.row")
    kept = len(page.call("get_recent_document_artifacts", limit=10_000))
    assert kept > 100, kept
    page.click(f"{kept - 10} more")
    opened = 0
    while page.run(OPEN_NEXT):
        opened += 1
    assert opened == kept, (opened, kept)


def open_every_place(page):
    for place in ("Ask", "Today", "Projects", "Shield", "Settings", "Memory"):
        page.click(place)
        page.run("return new Promise(requestAnimationFrame)")


def use_companion(desktop):
    """Opens the question that the button on the desktop leads to, and closes it by the keyboard."""
    width = lambda: desktop.place_of(COMPANION)[2]
    left, top, size, _ = desktop.place_of(COMPANION)
    desktop.run("xdotool", "mousemove", left + size // 2, top + size // 2, "click", 1)
    wait_until(lambda: width() > size)
    # Its page closes it, as soon as it is there.
    wait_until(lambda: (desktop.press("Escape"), width() == size)[1])


def use_spotlight(desktop):
    desktop.press("alt+space")
    wait_until(lambda: desktop.shows(SPOTLIGHT))
    desktop.run("xdotool", "type", "sign")
    desktop.press("Escape")
    wait_until(lambda: not desktop.shows(SPOTLIGHT))


def use_everything(desktop, tray, page):
    open_every_place(page)
    desktop.press("alt+F4")
    wait_until(lambda: desktop.shows(COMPANION) and not desktop.shows(WINDOW))
    use_companion(desktop)
    use_spotlight(desktop)
    tray.click()
    wait_until(lambda: desktop.shows(WINDOW) and not desktop.shows(COMPANION))


def memory_at_rest(page):
    time.sleep(15)  # a page that works throws nothing away
    return memory_of(page.program)


with Desktop(sys.argv[1]) as desktop:
    desktop.remember(*DOCUMENTS)
    tray = Tray(desktop)
    page = desktop.open_window()
    tray.wait_for_icon()
    page.click("Next")
    page.click("Skip")
    open_every_document(page)
    print(memory_at_rest(page), "after every document", flush=True)
    for done in range(0, CALLS, 1000):
        assert page.run(CALL_MANY, 1000) == done + 1000
    print(memory_at_rest(page), f"after {CALLS} calls", flush=True)
    for opening in range(1, OPENINGS + 1):
        use_everything(desktop, tray, page)
        if opening % 50 == 0:
            print(memory_at_rest(page), f"after {opening} openings", flush=True)
    assert page.run("return globalThis.lastId") == CALLS  # it is still the same page

    # One whose process ends comes back where it was.
    for number, name in processes_of(page.program).items():
        if name.startswith("WebKitWebProc"):
            os.kill(number, signal.SIGKILL)
    page.reconnect()
    page.find("main li button.row")
    assert page.run("return [location.hash, globalThis.lastId].join()") == "#memory,"
