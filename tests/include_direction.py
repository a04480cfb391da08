#!/usr/bin/env python3
"""Fails when a folder of src/ includes a header of a folder that CMakeLists.txt lists below it."""
import pathlib
import re
import sys

root = pathlib.Path(sys.argv[1])
order = re.findall(r"^vembra_folder\((\w+)", (root / "CMakeLists.txt").read_text(), re.MULTILINE)
wrong = []
for path in sorted((root / "src").rglob("*")):
    if path.suffix not in (".h", ".cpp"):
        continue
    folder = path.relative_to(root / "src").parts[0]
    if folder not in order:
        wrong.append(f"{path}: the folder {folder} is not in CMakeLists.txt")
        continue
    for number, line in enumerate(path.read_text().splitlines(), 1):
        included = re.match(r'\s*#\s*include\s+"(\w+)/', line)
        if included and included[1] in order and order.index(included[1]) > order.index(folder):
            wrong.append(f"{path}:{number}: {folder} may not use {included[1]}, which stands below it")
print("\n".join(wrong) or f"{len(order)} folders look only upwards")
sys.exit(bool(wrong))
