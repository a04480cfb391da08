"""Reads the thickness measurements of a plate and says where wood still has to go.

I measure on a grid with the magnetic gauge and type the numbers into a text file,
one row per line, in tenths of a millimetre. A dash means "no wood there" (f-holes).

Usage: python graduate.py top64.txt violin-top
"""
import sys

# What I aim for, in tenths of a millimetre: (middle, edge of the bouts).
# Violin top was 28/24 until no. 62; that one howled on the C sharp, so it is thicker now.
AIM = {
    "violin-top": (30, 26),
    "violin-back": (45, 25),
    "viola-top": (32, 27),
    "viola-back": (49, 28),
    "cello-top": (46, 39),
}
# Never thinner than this, whatever the tap tone says.
FLOOR = {"violin-top": 23, "violin-back": 22, "viola-top": 25, "viola-back": 25, "cello-top": 35}


def aim_at(row, column, rows, columns, middle, edge):
    """Straight line from the middle to the edge. Good enough, the scraper does the rest."""
    distance = max(abs(2 * row / (rows - 1) - 1), abs(2 * column / (columns - 1) - 1))
    return middle + (edge - middle) * distance


def main():
    path, kind = sys.argv[1:3]
    grid = [line.split() for line in open(path) if line.strip()]
    middle, edge = AIM[kind]
    for r, line in enumerate(grid):
        out = []
        for c, cell in enumerate(line):
            if cell == "-":
                out.append("   .")
                continue
            rest = int(cell) - aim_at(r, c, len(grid), len(line), middle, edge)
            # An exclamation mark means: stop, put the scraper down, drink tea.
            out.append("   !" if int(cell) < FLOOR[kind] else f"{rest:4.0f}")
        print("".join(out))


if __name__ == "__main__":
    main()
