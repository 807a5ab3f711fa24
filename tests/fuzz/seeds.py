"""seeds.py VECTORS SEEDS: writes each byte string of the test vectors to a separate file."""
import hashlib
import json
import pathlib
import sys


def byte_strings(value):
    if isinstance(value, dict):
        value = value.values()
    if isinstance(value, str):
        try:
            yield bytes.fromhex(value)
        except ValueError:
            pass
    elif not isinstance(value, (int, float, type(None))):
        for item in value:
            yield from byte_strings(item)


vectors, seeds = map(pathlib.Path, sys.argv[1:])
for file in vectors.glob("*.json"):
    for data in byte_strings(json.loads(file.read_text())):
        if 4 <= len(data) <= 4096:
            (seeds / hashlib.sha1(data).hexdigest()).write_bytes(data)
