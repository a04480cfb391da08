#!/usr/bin/env python3
"""compare_pdf_text.py PROGRAM FOLDER [COUNT]: compares the words that PROGRAM (pdf-layout) reads from the PDF files of a
folder with those of pdftotext -layout, worst files first, then both totals. Recall: how many of pdftotext's words ours
has; precision: how many of ours pdftotext has."""
import collections
import concurrent.futures
import pathlib
import random
import re
import subprocess
import sys
import unicodedata


def words(text):
    text = unicodedata.normalize("NFKC", text).replace("\\|", "|")
    text = text.translate(str.maketrans("‘’“”–—−‐", "''\"\"----"))
    found = (re.sub(r"^\W+|\W+$", "", word) for word in text.split())
    return collections.Counter(word for word in found if word)


def compare(path):
    def read(*command):
        try:
            return subprocess.run(command, capture_output=True, timeout=120).stdout.decode("utf-8", "replace")
        except subprocess.TimeoutExpired:
            return "TIMEOUT"
    theirs = words(read("pdftotext", "-layout", path, "-"))
    ours = words(read(program, path))
    return sum((ours & theirs).values()), sum(theirs.values()), sum(ours.values()), path


program, folder = sys.argv[1:3]
files = sorted(map(str, pathlib.Path(folder).rglob("*.pdf")))
random.Random(1).shuffle(files)
files = files[: int(sys.argv[3]) if len(sys.argv) > 3 else len(files)]
with concurrent.futures.ThreadPoolExecutor(4) as pool:
    results = list(pool.map(compare, files))
results.sort(key=lambda r: r[0] / max(r[1], r[2], 1))
for both, theirs, ours, path in results:
    if max(theirs, ours):
        print(f"{both / max(theirs, 1):.4f} {both / max(ours, 1):.4f} {theirs:8} {ours:8} {path}")
both, theirs, ours = (sum(r[i] for r in results) for i in range(3))
print(f"{len(results)} files, {theirs} words: recall {both / max(theirs, 1):.4f}, precision {both / max(ours, 1):.4f}")
