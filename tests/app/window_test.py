"""Uses the real program like a person, on a desktop of its own."""
import pathlib
import sys

from desktop import Desktop, Tray, missing, wait_until

SAMPLES = pathlib.Path(__file__).resolve().parents[1] / "support/samples"
WINDOW = "Vembra — Personal"

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)

with Desktop(sys.argv[1]) as desktop:
    desktop.remember(*SAMPLES.iterdir())
    tray = Tray(desktop)
    page = desktop.open_window()
    tray.wait_for_icon()

    page.click("Memory")
    page.write("Filter", "harbour")
    page.click("Harbour museum, project meeting of 12 March")
    page.waits_for("The roof repair starts on 7 April")

    # What is forbidden stays forbidden.
    page.click("Shield")
    page.write("Leave out", "salary.example")
    page.click("Leave out from now on")
    page.waits_for("salary.example")

    # Closing the window leaves a button on the desktop, and the icon brings the window back as it was.
    desktop.press("alt+F4")
    wait_until(lambda: desktop.shows("Vembra Companion") and not desktop.shows(WINDOW))
    tray.click()
    wait_until(lambda: desktop.shows(WINDOW) and not desktop.shows("Vembra Companion"))
    page.waits_for("salary.example")

    # A second start hands over what it was started for, and ends.
    desktop.run(desktop.bin / "vembra", "vembra://tab/docs")
    page.waits_for("Kept since")

    # Whatever ends the program, what was shown as kept is kept.
    page.program.kill()
    page = desktop.open_window()
    tray.wait_for_icon()
    page.click("Shield")
    page.waits_for("salary.example")

    tray.choose("Pause Activity Tracking")
    page.waits_for("Paused")
    tray.choose("Quit Vembra")
    assert page.program.wait(10) == 0
