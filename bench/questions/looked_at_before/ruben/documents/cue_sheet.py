#!/usr/bin/env python3
"""Print the cue sheet of a show for the stage manager: one line a cue, large enough to read by a blue lamp."""
import argparse
import re

CUE = re.compile(r"^cue (\d+)\s+(\S+)s(?:\s+follow (\S+)s)?\s+\"(.*)\"$")


def main():
    options = argparse.ArgumentParser(description=__doc__)
    options.add_argument("show")
    options.add_argument("--size", type=int, default=16, help="height of the letters in points; Sanne wants 16")
    options.add_argument("--skip-follows", action="store_true", help="leave out cues that start by themselves")
    options = options.parse_args()

    print(f"<style>td {{ font-size: {options.size}pt; padding: 4px 12px }}</style><table>")
    after_follow = False
    with open(options.show, encoding="utf-8") as show:
        for line in show:
            found = CUE.match(line.strip())
            if not found:
                continue
            number, fade, follow, label = found.groups()
            if not (after_follow and options.skip_follows):
                print(f"<tr><td>LX {number}</td><td>{fade} s</td><td>{label}</td></tr>")
            after_follow = follow is not None
    print("</table>")


if __name__ == "__main__":
    main()
