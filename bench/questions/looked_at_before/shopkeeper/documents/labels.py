# labels.py - price tags for aunt Edda
# written by Benno, 27 Dec, after too much cake
#
# how to use:  python labels.py price-list-winter.csv
# paper roll has to be the 62 mm one. if the printer blinks orange the lid is open.
import csv
import sys
from datetime import date

OLD = 180  # days on the shelf, after that it gets a red dot


def tag(row):
    since = date.fromisoformat(row["on the shelf since"])
    days = (date.today() - since).days
    dot = " (*)" if days > OLD else ""
    return f"{row['no']}  {row['what'][:28]}\n   {row['price EUR']} euro{dot}\n"


def main():
    if len(sys.argv) < 2:
        print("which list?")
        return
    with open(sys.argv[1], encoding="utf-8") as f:
        for row in csv.DictReader(f):
            # things on commission get no tag, they have the owner's card
            if row["remark"] == "on commission":
                continue
            print(tag(row))


main()
