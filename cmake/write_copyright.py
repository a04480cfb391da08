"""Writes the licences of all that the package ships besides the program itself:

    write_copyright.py NODE_MODULES TARGET
"""
import json
import pathlib
import re
import sys

MODULES, TARGET = map(pathlib.Path, sys.argv[1:])
MIT = """Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated
documentation files (the "Software"), to deal in the Software without restriction, including without limitation the
rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit
persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the
Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE
WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR
COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR
OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE."""

WITHIN_RUNTIME = """The library contains the works of others:
- Abseil, FlatBuffers, KleidiAI, ONNX and the Vulkan headers, under the Apache License 2.0, which lies in
  /usr/share/common-licenses/Apache-2.0
- Eigen, under the Mozilla Public License 2.0, which lies in /usr/share/common-licenses/MPL-2.0; its source is at
  https://gitlab.com/libeigen/eigen
- GSL and SafeInt, Copyright (c) Microsoft Corporation, and JSON for Modern C++, Copyright (c) Niels Lohmann, under the
  licence above
- Protocol Buffers, Copyright 2008 Google Inc., RE2, Copyright (c) 2009 The RE2 Authors, Dawn, Copyright 2017-2024 The
  Dawn & Tint Authors, and cpuinfo, Copyright (c) 2019 Google LLC, (c) 2017-2018 Facebook Inc. and (c) 2012-2017 Georgia
  Institute of Technology, under this licence:

Redistribution and use in source and binary forms, with or without modification, are permitted provided that the
following conditions are met:

1. Redistributions of source code must retain the above copyright notice, this list of conditions and the following
disclaimer.

2. Redistributions in binary form must reproduce the above copyright notice, this list of conditions and the following
disclaimer in the documentation and/or other materials provided with the distribution.

3. Neither the name of the copyright holder nor the names of its contributors may be used to endorse or promote products
derived from this software without specific prior written permission.

THIS SOFTWARE IS PROVIDED BY THE COPYRIGHT HOLDERS AND CONTRIBUTORS "AS IS" AND ANY EXPRESS OR IMPLIED WARRANTIES,
INCLUDING, BUT NOT LIMITED TO, THE IMPLIED WARRANTIES OF MERCHANTABILITY AND FITNESS FOR A PARTICULAR PURPOSE ARE
DISCLAIMED. IN NO EVENT SHALL THE COPYRIGHT HOLDER OR CONTRIBUTORS BE LIABLE FOR ANY DIRECT, INDIRECT, INCIDENTAL,
SPECIAL, EXEMPLARY, OR CONSEQUENTIAL DAMAGES (INCLUDING, BUT NOT LIMITED TO, PROCUREMENT OF SUBSTITUTE GOODS OR
SERVICES; LOSS OF USE, DATA, OR PROFITS; OR BUSINESS INTERRUPTION) HOWEVER CAUSED AND ON ANY THEORY OF LIABILITY,
WHETHER IN CONTRACT, STRICT LIABILITY, OR TORT (INCLUDING NEGLIGENCE OR OTHERWISE) ARISING IN ANY WAY OUT OF THE USE OF
THIS SOFTWARE, EVEN IF ADVISED OF THE POSSIBILITY OF SUCH DAMAGE."""

# Modules that leave their licence out.
WITHOUT_FILE = {
    "onnxruntime-node": f"Copyright (c) Microsoft Corporation\n\n{MIT}\n\n{WITHIN_RUNTIME}",
    "@c4312/blake3-native": "BLAKE3 is released into the public domain with CC0 1.0.",
}
# Debian's packages of which code is compiled in, and not only used.
COMPILED_IN = ["libspdlog-dev", "nlohmann-json3-dev", "wayland-protocols"]


def licence_in_source(file):
    """The notice that stands as a comment before the encryption of the database."""
    text = file.read_text(errors="replace")
    notice = re.search(r"\*\* (Copyright \(c\) [^\n]*ZETETIC.*?)\*/", text, re.DOTALL)[1]
    return re.sub(r"^\*\* ?", "", notice, flags=re.MULTILINE).strip()


def licence_of(module):
    if module == "@journeyapps/sqlcipher":
        return "SQLite is in the public domain. Its encryption:\n\n" + licence_in_source(
            next((MODULES / module).rglob("sqlite3.c")))
    if module in WITHOUT_FILE:
        return WITHOUT_FILE[module]
    files = sorted((MODULES / module).glob("LICENSE*"))
    return files[0].read_text().strip()


def shipped():
    """What is compiled in, and the page's modules with those that they use themselves."""
    native = ["onnxruntime-node", "@c4312/blake3-native", "@journeyapps/sqlcipher", "bip39", "slip39",
              *sorted(folder.name for folder in MODULES.glob("tree-sitter*"))]
    page, waiting = [], ["preact", "@preact/signals", "dompurify", "markdown-it"]
    while waiting:
        module = waiting.pop(0)
        if module in page or module.startswith("@types/"):
            continue
        page.append(module)
        waiting += json.loads((MODULES / module / "package.json").read_text()).get("dependencies", {})
    return native + [module for module in page if (MODULES / module).exists()]


parts = ["Vembra was made by the Vembra team. It contains the works of others, under these licences."]
for module in shipped():
    version = json.loads((MODULES / module / "package.json").read_text())["version"]
    parts.append(f"{'=' * 80}\n{module} {version}\n\n{licence_of(module)}")
for package in COMPILED_IN:
    notice = pathlib.Path(f"/usr/share/doc/{package}/copyright").read_text().strip()
    parts.append(f"{'=' * 80}\n{package}\n\n{notice}")
TARGET.write_text("\n\n".join(parts) + "\n")
