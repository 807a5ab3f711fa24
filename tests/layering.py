"""Checks the architecture. A module may only include modules that it links in CMakeLists.txt, and the single headers
that are listed there. Its folders may only include folders of lower layers, according to the README. There must be no
circular includes between folders or files."""

import re
import sys
from collections import defaultdict
from graphlib import CycleError, TopologicalSorter
from pathlib import Path

root = Path(__file__).parent.parent
modules = re.findall(
    r"^ *quillomar_module\(([\w/]+)\s+LINKS\s+([^)]*)\)", (root / "CMakeLists.txt").read_text(), re.MULTILINE
)
allowed = {module: {module, *links.split()} for module, links in modules}
files, folders, faults = defaultdict(set), defaultdict(set), []


def module_of(file):
    return next((str(folder) for folder in file.parents if str(folder) in allowed), None)


for path in sorted((root / "src").rglob("*.[ch]*")):
    file = path.relative_to(root / "src")
    for include in map(Path, re.findall(r'^#include "(.*\.h)"', path.read_text(), re.MULTILINE)):
        files[file].add(include)
        if not {module_of(include), str(include)} & allowed[module_of(file)]:
            faults.append(f"{file} includes {include}, but its module doesn't link that one")
        # Tests and programs may include everything in their module.
        if file.parent != include.parent and not re.search(r"_(test|bench|main)\.|/testing/", str(file)):
            folders[file.parent].add(include.parent)

# The README lists a module's folders from the highest layer down. Folders of the same layer are in parentheses.
readme = (root / "README.md").read_text()
listed = re.findall(r"^\| \d \| `([\w/]+)/` \| .*highest layer first: (.*) \|", readme, re.MULTILINE)
if not listed:
    faults.append("README.md doesn't list the folders of any module")
for module, names in listed:
    layers = [re.findall(r"\w+", layer) for layer in re.findall(r"\([^)]*\)|`\w+`", names)]
    depth = {Path(module, name): number for number, layer in enumerate(layers) for name in layer}
    existing = {path.relative_to(root / "src") for path in (root / "src" / module).iterdir() if path.is_dir()}
    faults += [f"README.md lists {folder}, which doesn't exist" for folder in depth.keys() - existing]
    faults += [f"README.md doesn't list {folder}" for folder in existing - depth.keys() if folder.name != "testing"]
    for folder in folders.keys() & depth.keys():
        for included in folders[folder] & depth.keys():
            if depth[included] <= depth[folder]:
                faults.append(f"{folder} includes {included}, which isn't in a lower layer")

for graph in files, folders:
    try:
        TopologicalSorter(graph).prepare()
    except CycleError as cycle:
        faults.append("circular includes: " + " <- ".join(map(str, cycle.args[1])))

sys.exit("\n".join(faults) or 0)
