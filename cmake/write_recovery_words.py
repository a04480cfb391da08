"""Writes a table of the words that wallets are opened again with: "write_recovery_words.py NODE_MODULES OUTPUT". It holds
no words, only what tells in which published lists a word stands, and where."""
import json
import pathlib
import re
import sys
import unicodedata

MODULES, OUTPUT = map(pathlib.Path, sys.argv[1:])
BUCKETS = 1 << 14  # known to src/rules/recovery_words.cpp, like the digest


def digest(word):
    """FNV-1a"""
    value = 0xCBF29CE484222325
    for byte in word.encode():
        value = (value ^ byte) * 0x100000001B3 & 0xFFFFFFFFFFFFFFFF
    return value


def ways_to_write(word):
    """Programs copy accents as characters of their own, and people leave them out."""
    parts = unicodedata.normalize("NFD", word)
    plain = "".join(c for c in parts if not unicodedata.combining(c))
    return {unicodedata.normalize("NFC", word), parts, *([plain] if plain.isascii() else [])}


lists = [json.loads(path.read_text()) for path in sorted((MODULES / "bip39/src/wordlists").glob("*.json"))]
shares = (MODULES / "slip39/src/slip39_helper.js").read_text()
lists.append(re.findall(r'"([a-z]+)"', re.search(r"const WORD_LIST = \[(.*?)\];", shares, re.DOTALL)[1]))
assert [len(words) for words in lists] == [2048] * 10 + [1024]

buckets = [[] for _ in range(BUCKETS)]
for number, words in enumerate(lists):
    for place, word in enumerate(words):
        for written in ways_to_write(word):
            value = digest(written)
            buckets[value % BUCKETS].append((value // BUCKETS % 2**32, number * 2048 + place))
entries = [entry for bucket in buckets for entry in bucket]
begins = [0]
for bucket in buckets:
    begins.append(begins[-1] + len(bucket))


def array(kind, name, values):
    return f"extern {kind} const {name}[] = {{{','.join(map(str, values))}}};\n"


OUTPUT.parent.mkdir(exist_ok=True)
OUTPUT.write_text("#include <cstdint>\nnamespace vembra::rules {\n"
                  + array("uint16_t", "RECOVERY_WORD_BUCKETS", begins)
                  + array("uint32_t", "RECOVERY_WORD_DIGESTS", (value for value, _ in entries))
                  + array("uint16_t", "RECOVERY_WORD_PLACES", (place for _, place in entries)) + "}\n")
