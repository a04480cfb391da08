#!/usr/bin/env python3
# Rent letters for the allotments, from the plot table.
# python3 rent_letters.py plots-2026-27.csv
#
# Run it in the last week of September, not in October: in 2025 I was late and
# half of them paid the old rent by standing order.

import csv
import sys

RENT_PER_ROD = 9.00
WATER = 14.00
ON_PAPER = ["Wilf Garrod", "Stanley Fenn", "Olive Thackray", "Ivy Sayer", "Jean Hollis", "St Clement's Primary School"]

LETTER = """Dear {holder},

a new allotment year begins on 1 October. For plot {plot} ({rods} rods) please pay

    rent   {rent:8.2f}
    water  {water:8.2f}
    total  {total:8.2f}

to the usual account, with your plot number and not your name as the reference.
I know your names. The bank cuts them off after eight letters, and then we have
two people called "Hollis J" and "Hollins ".

Teodora Brandão, treasurer
"""

with open(sys.argv[1], newline="", encoding="utf-8") as f:
    for row in csv.DictReader(f):
        if row["plot"] == "16":      # the school pays in pumpkins
            continue
        rods = float(row["rods"])
        rent = rods * RENT_PER_ROD
        folder = "paper" if row["holder"] in ON_PAPER else "mail"
        with open(f"{folder}/{row['plot']}.txt", "w", encoding="utf-8") as out:
            out.write(LETTER.format(holder=row["holder"], plot=row["plot"], rods=row["rods"],
                                    rent=rent, water=WATER, total=rent + WATER))
