#!/usr/bin/env python3
"""Takes a picture of the window, with a memory that holds the sample documents:

    tests/app/look.py memory.png --place memory write:Filter=ferry "click:Ferry booking"
"""
import argparse
import pathlib

from desktop import Desktop

ENTER = "\ue007"
ROOT = pathlib.Path(__file__).resolve().parents[2]

parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
parser.add_argument("picture")
parser.add_argument("steps", nargs="*", help="click:WORDS, write:WORDS=TEXT, wait:WORDS or run:SCRIPT, in this order; "
                                               "a text that is written may end with a line break")
parser.add_argument("--place", default="ask")
parser.add_argument("--size", default="1440x900")
parser.add_argument("--dark", action="store_true")
parser.add_argument("--language", default="en_GB")
parser.add_argument("--first", action="store_true", help="stay at what the first start asks")
parser.add_argument("--empty", action="store_true", help="a memory that holds nothing")
options = parser.parse_intermixed_args()

size = tuple(int(side) for side in options.size.split("x"))
with Desktop(size=size, dark=options.dark, language=options.language) as desktop:
    if not options.empty:
        desktop.remember(ROOT / "README.md", ROOT / "CONTRIBUTING.md", *(ROOT / "tests/support/samples").iterdir())
        desktop.live(ROOT / "tests/support/days.tsv")
    page = desktop.open_window()
    page.request("POST", "/window/rect", {"x": 0, "y": 0, "width": size[0], "height": size[1]})
    if not options.first:
        page.click("Next")
        page.click("Skip")
    page.run("location.hash = arguments[0]", options.place)
    for step in options.steps:
        verb, _, rest = step.partition(":")
        words, _, text = rest.partition("=")
        {"click": lambda: page.click(rest), "write": lambda: page.write(words, text.replace("\n", ENTER)),
         "wait": lambda: page.waits_for(rest), "run": lambda: page.run(rest)}[verb]()
    page.run("return new Promise(done => requestAnimationFrame(() => setTimeout(done, 300)))")
    page.screenshot(options.picture)
