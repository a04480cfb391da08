"""Uses the real program like a person, on a desktop of its own."""
import pathlib
import sys

from desktop import Desktop, missing

SAMPLES = pathlib.Path(__file__).resolve().parents[1] / "support/samples"

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)

with Desktop(sys.argv[1]) as desktop:
    desktop.remember(*SAMPLES.iterdir())
    page = desktop.open_window()
    page.click("Memory")
    page.write("Filter", "harbour")
    page.click("Harbour museum, project meeting of 12 March")
    page.waits_for("The roof repair starts on 7 April")
