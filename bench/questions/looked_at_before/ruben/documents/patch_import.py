#!/usr/bin/env python3
"""Read a patch sheet (.csv) as lighting designers send it, and write Wick's patch.

    patch_import.py SHEET.csv > show.patch
"""
import csv
import sys

# What people call the column that holds the DMX address
ADDRESS = ("address", "addr", "dmx", "adres", "adresse")
# Fixtures that take more than one channel
FOOTPRINT = {"dimmer": 1, "ledpar": 6, "scroller": 2, "wash": 14, "profile spot": 22}


def rows(path):
    with open(path, encoding="utf-8-sig", newline="") as sheet:
        dialect = csv.Sniffer().sniff(sheet.read(2048), delimiters=",;\t")
        sheet.seek(0)
        yield from csv.DictReader(sheet, dialect=dialect)


def patch(path):
    taken = {}
    for number, row in enumerate(rows(path), start=2):
        row = {key.strip().lower(): (value or "").strip() for key, value in row.items() if key}
        address = next((row[name] for name in ADDRESS if row.get(name)), None)
        if not address:
            continue  # lamps without an address are practicals: candles, a fridge, the moon
        universe, _, start = address.rpartition(".")
        universe, start = int(universe or 1), int(start)
        for channel in range(start, start + FOOTPRINT.get(row.get("type", "").lower(), 1)):
            if (universe, channel) in taken:
                sys.exit(f"line {number}: {universe}.{channel} already belongs to {taken[universe, channel]}")
            taken[universe, channel] = row.get("name") or f"line {number}"
        yield universe, start, row.get("type", "dimmer"), row.get("name", "")


if __name__ == "__main__":
    for fixture in patch(sys.argv[1]):
        print(*fixture, sep="\t")
