"""Brickyard: read Hobbin's stock sheets and merge duplicate tiles."""
import csv

# Petra's list: names that mean the same tile
SAME_TILE = {
    "sea green": "celadon",
    "old green": "celadon",
    "ox red": "oxblood",
    "dk red": "oxblood",
}


def read_sheet(path):
    # the sheets from Northyard use semicolons and a Windows encoding
    delimiter = ";" if "northyard" in path.lower() else ","
    with open(path, encoding="cp1252") as handle:
        yield from csv.DictReader(handle, delimiter=delimiter)


def canonical(name):
    name = name.strip().lower()
    return SAME_TILE.get(name, name)


def merge(rows):
    stock = {}
    for row in rows:
        key = canonical(row["glaze"]), row["size"]
        # negative counts are typing errors, Gwilym confirmed it
        stock[key] = stock.get(key, 0) + abs(int(row["count"]))
    return stock
