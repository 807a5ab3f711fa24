"""Finds braces in expressions with co_await. g++ 12 copies objects that are created there byte by byte and destroys
them twice. Create such objects in a separate statement before."""

import re
import sys
from pathlib import Path

faults = []
for path in sorted((Path(__file__).parent.parent / "src/app").rglob("*.cpp")):
    text = re.sub(r'//.*|"(\\.|[^"\\\n])*"', "", path.read_text())
    for wait in re.finditer(r"\bco_await\b", text):
        expression, depth = re.split(r";|[{}]\s*\n", text[: wait.start()])[-1], 0
        for c in text[wait.end() :]:
            depth += (c == "(") - (c == ")")
            if c == ";" or c == "{" and depth <= 0:
                break
            expression += c
        if "{" in expression:
            faults.append(f"{path}:{text.count(chr(10), 0, wait.start()) + 1}: {' '.join(expression.split())}")

sys.exit("\n".join(faults) or 0)
