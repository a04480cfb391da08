"""Uses the real program like a person, on a desktop of its own."""
import json
import pathlib
import subprocess
import sys

from desktop import Desktop, Tray, end, missing, wait_until

SAMPLES = pathlib.Path(__file__).resolve().parents[1] / "support/samples"
WINDOW = "Vembra — Personal"
SPOTLIGHT = "Vembra — Ask"
ENTER = "\ue007"
DELETE = "\ue017"
BACKSPACE = "\ue003"
ESCAPE = "\ue00c"
PASSPHRASE = "four ferries at the pier"

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)

# Whoever can get a document stored would like to run something in the window.
HOSTILE_NAME = '<img src=x onerror="hacked=1">.md'
HOSTILE_TEXT = """# </title><script>hacked=2</script>
<svg onload="hacked=3"> [Plan](javascript:hacked=4) ${hacked=5} <iframe srcdoc="<script>parent.hacked=6</script>">
"""

with Desktop(sys.argv[1]) as desktop:
    (desktop.home / HOSTILE_NAME).write_text(HOSTILE_TEXT)
    desktop.remember(*SAMPLES.iterdir(), desktop.home / HOSTILE_NAME)
    desktop.live(SAMPLES.parent / "days.tsv")
    tray = Tray(desktop)
    page = desktop.open_window()
    tray.wait_for_icon()
    page.click("label + label input")
    for step in ("Next", "Next", "Next", "Begin"):
        page.write(step, ENTER)  # the mouse may miss a button that still moves

    # A question, the places that come nearest, and beside them what is quoted in its source.
    page.write("Ask", "When does the roof repair start?" + ENTER)
    page.waits_for("The roof repair starts on 7 April and takes three weeks.")
    page.find("aside mark")
    marked = page.run("return [...document.querySelectorAll('aside mark')].map(mark => mark.textContent)")
    assert any(text.startswith("The roof repair starts") for text in marked)
    # Nothing is claimed of what nobody has read, and nothing withheld.
    page.write("Ask", "When does the ferry to the island leave?" + ENTER)
    page.waits_for("Your booking SF-48213")
    page.write("Ask", "zeppelin" + ENTER)
    page.waits_for("Nothing that you keep has these words.")
    assert page.run("return document.querySelectorAll('main .large, main .says').length") == 0
    # Later it shows what it said then.
    said = page.run("return document.querySelector('main').textContent")
    page.click("New")
    page.click("nav section button + button")
    wait_until(lambda: page.run("return document.querySelector('main').textContent") == said)
    # One that takes more than a sentence is quoted, without the program's remarks on how it was made.
    page.write("Ask", "Explain the roof repair" + ENTER)
    wait_until(lambda: len(page.text().split("The roof repair starts on 7 April")) > 2)
    assert "Grounded" not in page.text() and "Source file" not in page.text()
    page.write("nav section button + button", DELETE)
    page.waits_for("answers")
    page.click("Forget")
    wait_until(lambda: "roof repair" not in page.text())

    # Who writes a letter asks without leaving it, and takes the answer along.
    letter = desktop.start(["xterm", "-T", "letter"], stderr=subprocess.DEVNULL)
    wait_until(lambda: desktop.active() == "letter")
    desktop.press("alt+space")
    wait_until(lambda: desktop.active() == SPOTLIGHT)
    desktop.run("xdotool", "type", "When does the roof repair start?")
    wait_until(lambda: desktop.place_of(SPOTLIGHT)[3] > 200)
    desktop.press("Return")
    wait_until(lambda: desktop.active() == "letter")
    end(letter)
    wait_until(lambda: desktop.active().startswith(WINDOW))
    page.click("Ask")
    desktop.press("ctrl+v")
    wait_until(lambda: page.run("return document.activeElement.value").startswith("The roof repair starts on 7 April"))

    page.click("Memory")
    assert page.run("return document.activeElement.placeholder") == "Filter"  # one goes on by typing
    page.write("Filter", "harbour")
    page.click("Harbour museum, project meeting of 12 March")
    page.waits_for("The roof repair starts on 7 April")

    page.write("Filter", ESCAPE + "hacked")
    page.click("li button")
    page.waits_for("Plan")
    for place in ("Ask", "Today", "Memory", "Projects", "Settings"):
        page.click(place)
    assert page.run("return [typeof hacked, document.querySelectorAll('img, iframe, main script').length].join()") \
        == "undefined,0"

    # Yesterday is one key away, and is copied as it is shown.
    page.click("Today")
    page.write("yesterday", ENTER)
    page.click("Copy")
    page.waits_for("Copied")
    page.click("Memory")
    page.write("Filter", ESCAPE)
    desktop.press("ctrl+v")
    wait_until(lambda: "exhibition-labels, 55" in page.run("return document.activeElement.value"))
    page.write("Filter", ESCAPE)
    page.click("Keep what you copied")
    page.waits_for("Decided today")

    # A time is forgotten once its user has seen what will be gone.
    page.click("Today")
    page.click("labels.py")
    page.click("Forget this time")
    page.waits_for("session, 55")
    page.write("Keep", ENTER)
    page.find("Go on")
    page.click("Forget this time")
    page.click("Forget")
    wait_until(lambda: "labels.py" not in page.text())
    page.click("room-texts.md")
    page.waits_for("14:10 to 14:50, 15:10 to 15:30 in gedit")

    # So is a document, with the answers that rest on it, and it stays out.
    page.click("Ask")
    page.write("Ask", "When does the roof repair start?" + ENTER)
    page.waits_for("The roof repair starts on 7 April and takes three weeks.")
    page.click("Memory")
    page.write("Filter", ESCAPE + "harbour")
    page.click("Harbour museum, project meeting of 12 March")
    page.click("aside section button")
    page.waits_for("keep it out?")
    page.waits_for("answer")
    page.click("Forget")
    wait_until(lambda: "Harbour museum" not in page.text())
    page.call("ingest_document_paths", filePaths=[str(SAMPLES)])
    assert "Harbour museum" not in page.text()
    page.click("Ask")
    assert "roof repair" not in page.text()

    # What is forbidden stays forbidden.
    page.click("Shield")
    page.write("Leave out", "salary")
    page.write("Leave out from now on", ENTER)
    page.waits_for("“salary” in the title")
    secret = desktop.start(["xterm", "-T", "salary list"], stderr=subprocess.DEVNULL)
    wait_until(lambda: page.call("get_privacy_state")["blockedEventsCount"] > 0)
    assert "salary" not in str(page.call("get_today_sessions"))
    end(secret)

    # What gets old goes by itself from the day on which its user wants that.
    page.click("What gets old")
    page.waits_for("From then on")
    page.write("Days", BACKSPACE * 3 + "90")
    page.click("aside .do:not([data-key])")  # is there once the page knows what will be gone
    page.waits_for("older than 90 days")
    page.click("Keep it")
    page.find("What gets old")

    # Closing the window leaves a button on the desktop, and the icon brings the window back as it was.
    desktop.press("alt+F4")
    wait_until(lambda: desktop.shows("Vembra Companion") and not desktop.shows(WINDOW))
    tray.click()
    wait_until(lambda: desktop.shows(WINDOW) and not desktop.shows("Vembra Companion"))
    page.waits_for("“salary” in the title")

    # A second start hands over what it was started for, and ends.
    desktop.run(desktop.bin / "vembra", "vembra://tab/docs")
    page.waits_for("Add a folder")
    desktop.run(desktop.bin / "vembra", "vembra://project/museum")
    page.waits_for("Forget this project")

    page.click("Settings")
    page.click("Sign in")
    page.click("As the owner of this computer")
    page.waits_for("Signed in as the owner of this computer")
    page.click("Sign out")
    page.waits_for("Nobody is signed in")
    page.click("Set a passphrase")
    page.write("New passphrase", PASSPHRASE)
    page.write("Once more", PASSPHRASE + ENTER)
    page.waits_for("Opens with your passphrase")

    # An assistant's server has the key as long as the program that gave it.
    server = desktop.start([desktop.bin / "vembra-mcp"], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                           stderr=subprocess.DEVNULL)

    def is_refused():
        server.stdin.write(b'{"jsonrpc": "2.0", "id": 1, "method": "tools/call", "params": '
                           b'{"name": "search_documents", "arguments": {"query": "roof"}}}\n')
        server.stdin.flush()
        return b"VAULT_LOCKED" in server.stdout.readline()
    assert not is_refused()

    # Whatever ends the program, what was shown as kept is kept.
    page.program.kill()
    wait_until(is_refused)
    page = desktop.open_window()
    tray.wait_for_icon()
    page.waits_for("Your memory is locked")
    page.write("Passphrase", PASSPHRASE + ENTER)
    page.find("form.ask")
    page.click("Shield")
    page.waits_for("“salary” in the title")

    # Without any model a meeting keeps the user's own notes, which answer with their minute.
    desktop.press("alt+shift+m")
    page.write("Write a note", "Greta will varnish the oars" + ENTER)
    page.click("End and write the note")
    page.waits_for("Open ends")
    page.click("Ask")
    page.write("Ask", "Who varnishes the oars?" + ENTER)
    page.waits_for("You: Greta will varnish the oars")
    page.click("Open")
    page.click("Forget")
    page.waits_for("meeting")
    page.write("Keep", ENTER)

    # The memory's passphrase opens its backups, too.
    page.click("Settings")
    page.write("Make one", ENTER)
    page.waits_for("documents and all else")
    assert {file.suffix for file in (desktop.home / "Vembra backups").iterdir()} == {".vbz", ".vbzkey"}

    # Other programs get a file that needs neither Vembra nor the passphrase.
    page.write("For other programs", ENTER)
    wait_until(lambda: desktop.active() == "Save a copy")
    desktop.press("Return")
    copy = desktop.home / "Vembra.json"
    wait_until(copy.exists)
    assert json.loads(copy.read_text())["totalDocuments"] > 0

    page.click("Shield")
    tray.choose("Pause Activity Tracking")
    page.waits_for("Paused")
    tray.choose("Quit Vembra")
    assert page.program.wait(10) == 0
