#!/usr/bin/env python3
"""Prints what the archive of a legal hold holds: open_legal_hold_archive.py ARCHIVE KEY (see legal-hold-archive.md)."""
import pathlib
import subprocess
import sys

from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305

archive = pathlib.Path(sys.argv[1]).read_bytes()
header, sealed = archive[:60], archive[60:]
if header[:8] != b"VBZ1\x01\x00\x03\x00":
    sys.exit("This isn't such an archive.")
compressed = ChaCha20Poly1305(bytes.fromhex(sys.argv[2])).decrypt(header[16:28], sealed, header)
text = subprocess.run(["zstd", "-dc"], input=compressed, stdout=subprocess.PIPE, check=True).stdout
if len(text) != int.from_bytes(header[8:16], "little"):
    sys.exit("The archive is cut off.")
sys.stdout.buffer.write(text)
