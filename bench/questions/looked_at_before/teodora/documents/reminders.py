#!/usr/bin/env python3
"""Vaccination reminders from the VetDesk export.

Colin runs this on the first Monday of the month:
    python3 reminders.py export.csv > reminders.txt
"""
import csv
import sys
from datetime import date, timedelta

# how long a vaccination lasts, in days
LASTS = {
    "lepto": 365,
    "dhp": 3 * 365,
    "kennel cough": 365,
    "cat flu": 365,
    "myxo-rhd": 365,
    "rabies": 3 * 365,
}

REMIND_BEFORE = 24      # days; 14 was too late, people are on holiday
GIVE_UP_AFTER = 120     # days overdue, then the letter only annoys

# These don't get a text message.
BY_LETTER = {
    "Oyelaran",         # reads no messages, wants it on paper in large type
    "Sievers",          # in German please, template "Impfung_DE"
}
NEVER = {"Dunnett"}     # dog died in May, VetDesk keeps bringing him back


def due(row, today):
    given = date.fromisoformat(row["given"])
    return given + timedelta(days=LASTS[row["vaccine"].lower()])


def main(path, today=None):
    today = today or date.today()
    with open(path, newline="", encoding="utf-8") as f:
        for row in csv.DictReader(f):
            if row["surname"] in NEVER or row["vaccine"].lower() not in LASTS:
                continue
            day = due(row, today)
            if today - timedelta(days=GIVE_UP_AFTER) <= day <= today + timedelta(days=REMIND_BEFORE):
                how = "letter" if row["surname"] in BY_LETTER else "text"
                print(f"{how}\t{row['surname']}\t{row['animal']}\t{row['vaccine']}\t{day:%d.%m.%Y}")


if __name__ == "__main__":
    # TODO: two Peppers (Hollis, cat; Marsh, terrier) got each other's text in
    # November, because VetDesk exports the mobile number by the animal's name.
    main(sys.argv[1])
