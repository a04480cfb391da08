"""Two people's worth of computers: one person shares a memory between two desktops, by a cloud's folder on both."""
import sys

from desktop import Desktop, missing, wait_until

ENTER = "\ue007"
PASSPHRASE = "four ferries at the pier"
NOTE = "The lighthouse keeper retires in October."

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)


def open_settings(desktop):
    page = desktop.open_window()
    page.click("Next")
    page.click("Skip")
    page.click("Settings")
    page.click("Share it with another of yours")
    page.waits_for("Your OneDrive")
    page.click("Use it")
    return page


with Desktop(sys.argv[1]) as office, Desktop(sys.argv[1]) as home:
    (office.home / "OneDrive").mkdir()
    (home.home / "OneDrive").symlink_to(office.home / "OneDrive")  # which the cloud's program does for people
    (office.home / "lighthouse.txt").write_text(NOTE)
    office.remember(office.home / "lighthouse.txt")

    page = open_settings(office)
    page.waits_for("Your other computers open the memory with a passphrase.")
    page.write("New passphrase", PASSPHRASE)
    page.write("Once more", PASSPHRASE + ENTER)
    page.waits_for("Everything is sent.")

    other = open_settings(home)
    other.waits_for("Another of your computers keeps its memory there.")
    other.write("Passphrase", "four fairies at the pier" + ENTER)
    other.waits_for("It doesn't open with this passphrase.")
    other.write("Passphrase", PASSPHRASE + ENTER)
    other.waits_for("Last heard from today")
    other.click("Ask")
    other.write("Ask", "When does the lighthouse keeper retire?" + ENTER)
    other.waits_for(NOTE)

    other.click("Shield")
    other.waits_for("Tell each of them what to leave out.")

    page.click("Exchange now")
    wait_until(lambda: "On the other computer, open Settings" not in page.text())

    page.click("Stop sharing")
    page.waits_for("Your computers keep one memory by leaving")
    assert "Kept on this computer only" in page.text()

    for file in (office.home / "OneDrive").rglob("*"):
        assert not file.is_file() or b"lighthouse" not in file.read_bytes()
