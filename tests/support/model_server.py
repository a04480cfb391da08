#!/usr/bin/env python3
"""Gives tests a real llama-server and a language model of half a megabyte, and prints their folder: it holds
server/llama-server and tiny.gguf.

The server comes out of packages of the next Debian, which are unpacked into the user's cache and not installed. It moves
with that Debian, so a test that finds none is skipped. The model's weights are random: it writes readable words without
sense, and ends.
"""
import array
import fcntl
import hashlib
import os
import pathlib
import random
import shutil
import struct
import subprocess
import sys

RELEASE = "forky"
PACKAGES = "llama.cpp-tools libllama0 libggml0 libc6 libgcc-s1 libstdc++6 libgomp1 libssl3t64 libzstd1 zlib1g".split()

STARTER = """#!/bin/sh
root=$(dirname "$(readlink -f "$0")")/root/usr
libraries=$root/lib/x86_64-linux-gnu
exec "$libraries/ld-linux-x86-64.so.2" --library-path "$libraries:$libraries/llama" "$root/bin/llama-server" "$@"
"""


def unpack_server(folder):
    apt = folder / "apt"
    for part in ("lists/partial", "cache/archives/partial"):
        (apt / part).mkdir(parents=True, exist_ok=True)
    indexes = subprocess.run(["apt-get", "indextargets", "--format", "$(REPO_URI)", "Created-By: Packages"],
                             check=True, capture_output=True, text=True).stdout.split()
    mirror = next(uri for uri in indexes if "security" not in uri)
    keys = "/usr/share/keyrings/debian-archive-keyring.gpg"
    (apt / "sources.list").write_text(f"deb [signed-by={keys}] {mirror} {RELEASE} main\n")
    options = {"Dir::Etc::sourcelist": apt / "sources.list", "Dir::Etc::sourceparts": "/dev/null",
               "Dir::State::lists": apt / "lists", "Dir::Cache": apt / "cache", "Debug::NoLocking": 1,
               "APT::Sandbox::User": "root"}
    command = ["apt-get", "-qq"] + [word for name, value in options.items() for word in ("-o", f"{name}={value}")]
    subprocess.run(command + ["update"], check=True, capture_output=True)
    subprocess.run(command + ["download"] + PACKAGES, check=True, capture_output=True, cwd=apt)
    for package in apt.glob("*.deb"):
        subprocess.run(["dpkg-deb", "-x", package, folder / "root"], check=True)
        package.unlink()
    libraries = folder / "root/usr/lib/x86_64-linux-gnu"
    for back_end in (libraries / "ggml/backends0").glob("*.so"):  # looked for beside the loader
        (libraries / back_end.name).symlink_to(back_end.relative_to(libraries))
    starter = folder / "llama-server"
    starter.write_text(STARTER)
    starter.chmod(0o755)


WIDTH, LAYERS, HEADS, INNER = 64, 2, 2, 128
WORDS = ("the a of to and in is it you that he was for on are with as I his they be at one have this from or had by hot "
         "but some what there we can out other were all your when up use word how said an each she which do their time "
         "if will way about many then them would write like so these her long make thing see him two has look more day "
         "could go come did my sound no most number who over know water than call first people may down side been now")
UNKNOWN, NORMAL, CONTROL, BYTE = 2, 1, 3, 6  # GGUF's kinds of tokens
TEMPLATE = ("{% for m in messages %}<|im_start|>{{ m.role }}\n{{ m.content }}<|im_end|>\n{% endfor %}"
            "{% if add_generation_prompt %}<|im_start|>assistant\n{% endif %}")


def vocabulary():
    """Texts with their kinds. Pieces are joined two by two, so each word needs its beginnings as well."""
    tokens = {"<unk>": UNKNOWN, "<s>": CONTROL, "</s>": CONTROL, "<|im_start|>": CONTROL, "<|im_end|>": CONTROL}
    tokens |= {f"<0x{byte:02X}>": BYTE for byte in range(256)}
    tokens |= {character: NORMAL for character in ["\u2581"] + [chr(code) for code in range(33, 127)]}
    for word in WORDS.split():
        tokens |= {("\u2581" + word)[:length]: NORMAL for length in range(2, len(word) + 2)}
    return tokens


def text(value):
    return struct.pack("<Q", len(value.encode())) + value.encode()


def entry(key, value):
    """One entry of the file's description. GGUF's numbers for types: 4 and 5 integers, 6 floats, 7 truths, 8 texts."""
    if isinstance(value, bool):
        return text(key) + struct.pack("<IB", 7, value)
    if isinstance(value, int):
        return text(key) + struct.pack("<II", 4, value)
    if isinstance(value, float):
        return text(key) + struct.pack("<If", 6, value)
    if isinstance(value, str):
        return text(key) + struct.pack("<I", 8) + text(value)
    kind, form = {str: (8, None), float: (6, "f"), int: (5, "i")}[type(value[0])]
    items = struct.pack(f"<{len(value)}{form}", *value) if form else b"".join(map(text, value))
    return text(key) + struct.pack("<IIQ", 9, kind, len(value)) + items


def write_model(path):
    tokens = vocabulary()
    words = {"\u2581" + word for word in WORDS.split()}
    about = {
        "general.architecture": "llama", "llama.context_length": 8192, "llama.embedding_length": WIDTH,
        "llama.block_count": LAYERS, "llama.feed_forward_length": INNER, "llama.attention.head_count": HEADS,
        "llama.attention.head_count_kv": HEADS, "llama.attention.layer_norm_rms_epsilon": 1e-5,
        "llama.rope.dimension_count": WIDTH // HEADS, "llama.vocab_size": len(tokens), "tokenizer.ggml.model": "llama",
        "tokenizer.ggml.tokens": list(tokens), "tokenizer.ggml.token_type": list(tokens.values()),
        "tokenizer.ggml.scores": [-float(place) for place in range(len(tokens))], "tokenizer.ggml.bos_token_id": 1,
        "tokenizer.ggml.eos_token_id": 4, "tokenizer.ggml.add_space_prefix": False, "tokenizer.chat_template": TEMPLATE,
    }

    chance = random.Random(7)

    def weights(rows, columns, spread):
        return array.array("f", (chance.gauss(0, spread) for _ in range(rows * columns)))

    # The first channel is the same for all tokens; through it whole words are likelier than letters.
    embedding, output = weights(len(tokens), WIDTH, 1.0), weights(len(tokens), WIDTH, 0.25)
    for place, (token, kind) in enumerate(tokens.items()):
        embedding[place * WIDTH] = 3.0
        output[place * WIDTH] = 1.5 if token in words else 0.5 if token == "<|im_end|>" else -1.5 if kind == NORMAL else -12
    ones = array.array("f", [1.0] * WIDTH)
    tensors = {"token_embd.weight": ((WIDTH, len(tokens)), embedding), "output_norm.weight": ((WIDTH,), ones),
               "output.weight": ((WIDTH, len(tokens)), output)}
    for layer in range(LAYERS):
        shapes = {f"attn_{part}": (WIDTH, WIDTH) for part in ("q", "k", "v", "output")}
        shapes |= {"ffn_gate": (WIDTH, INNER), "ffn_up": (WIDTH, INNER), "ffn_down": (INNER, WIDTH)}
        tensors |= {f"blk.{layer}.{part}_norm.weight": ((WIDTH,), ones) for part in ("attn", "ffn")}
        for part, (columns, rows) in shapes.items():
            values = weights(rows, columns, columns ** -0.5)
            if part in ("attn_output", "ffn_down"):
                values[:columns] = array.array("f", [0.0] * columns)  # keeps the first channel
            tensors[f"blk.{layer}.{part}.weight"] = ((columns, rows), values)

    head, data = b"", b""
    for name, (shape, values) in tensors.items():
        head += text(name) + struct.pack("<I", len(shape)) + struct.pack(f"<{len(shape)}Q", *shape)
        head += struct.pack("<IQ", 0, len(data))
        data += values.tobytes()
        data += b"\0" * (-len(data) % 32)
    file = b"GGUF" + struct.pack("<IQQ", 3, len(tensors), len(about))
    file += b"".join(entry(key, value) for key, value in about.items()) + head
    path.write_bytes(file + b"\0" * (-len(file) % 32) + data)


def main():
    cache = pathlib.Path(os.environ.get("XDG_CACHE_HOME") or pathlib.Path.home() / ".cache")
    version = hashlib.sha256(pathlib.Path(__file__).read_bytes()).hexdigest()[:12]
    folder = cache / "vembra" / f"model-server-{version}"
    folder.mkdir(parents=True, exist_ok=True)
    with open(folder / "lock", "w") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        if not (folder / "server").exists():
            unfinished = folder / "unfinished"
            shutil.rmtree(unfinished, ignore_errors=True)
            unpack_server(unfinished)
            write_model(folder / "tiny.gguf")
            unfinished.rename(folder / "server")
    print(folder)


if __name__ == "__main__":
    try:
        main()
    except (subprocess.CalledProcessError, OSError, StopIteration) as error:
        sys.exit(f"There is no llama-server for this machine: {error}")
