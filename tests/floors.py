"""Checks the plan of the house: a room includes only the rooms that CMakeLists.txt has it link and the headers
that it has it see, its folders only those on lower floors of the README's map, and no two folders and no two
files include each other in a circle."""

import re
import sys
from collections import defaultdict
from graphlib import CycleError, TopologicalSorter
from pathlib import Path

root = Path(__file__).parent.parent
rooms = re.findall(r"^ *room\(([\w/]+)\s+LINKS\s+([^)]*)\)", (root / "CMakeLists.txt").read_text(), re.MULTILINE)
allowed = {room: {room, *links.split()} for room, links in rooms}
files, folders, faults = defaultdict(set), defaultdict(set), []


def room_of(file):
    return next((str(folder) for folder in file.parents if str(folder) in allowed), None)


for path in sorted((root / "src").rglob("*.[ch]*")):
    file = path.relative_to(root / "src")
    for include in map(Path, re.findall(r'^#include "(.*\.h)"', path.read_text(), re.MULTILINE)):
        files[file].add(include)
        if not {room_of(include), str(include)} & allowed[room_of(file)]:
            faults.append(f"{file} includes {include}, which is in no room below")
        # Tests and programs may look at everything in their room.
        if file.parent != include.parent and not re.search(r"_(test|bench|main)\.|/testing/", str(file)):
            folders[file.parent].add(include.parent)

# The map names a room's folders from the top floor down, those that stand side by side in brackets.
for room, names in re.findall(r"^\| \d \| `([\w/]+)/` \| .*top floor first: (.*) \|", (root / "README.md").read_text(),
                              re.MULTILINE):
    floors = [re.findall(r"\w+", side_by_side) for side_by_side in re.findall(r"\([^)]*\)|`\w+`", names)]
    floor = {Path(room, name): number for number, floor in enumerate(floors) for name in floor}
    for folder in folders.keys() & floor.keys():
        for above in folders[folder] & floor.keys():
            if floor[above] <= floor[folder]:
                faults.append(f"{folder} includes {above}, which is on no floor below")

for graph in files, folders:
    try:
        TopologicalSorter(graph).prepare()
    except CycleError as circle:
        faults.append("a circle: " + " <- ".join(map(str, circle.args[1])))

sys.exit("\n".join(faults) or 0)
