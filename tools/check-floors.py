"""Fails where a source file includes a header of a higher floor. The floors stand in floors.txt."""
import pathlib
import re
import sys

root = pathlib.Path(__file__).parent.parent
lines = [line.split() for line in (root / "floors.txt").read_text().splitlines() if not line.startswith("#")]
floors = {room: floor for floor, rooms in enumerate(lines) for room in rooms}


def get_floor(folder):
    return next((floors[str(room)] for room in [folder, *folder.parents] if str(room) in floors), None)


faults = []
for file in [*root.glob("libraries/**/*.*"), *root.glob("platform/**/*.*")]:
    if file.suffix not in (".h", ".cpp") or "tests" in file.parts:
        continue
    path = file.relative_to(root / "libraries" if root / "libraries" in file.parents else root)
    floor = get_floor(path.parent)
    if floor is None:
        faults.append(f"{path}: its room has no line in floors.txt")
        continue
    for header in re.findall(r'^\s*#\s*include\s+"([^"]+/[^"]+)"', file.read_text(), re.MULTILINE):
        above = get_floor(pathlib.PurePath(header).parent)
        if above is None or above > floor:
            faults.append(f"{path} includes {header}, which stands higher")
sys.exit("\n".join(faults) or 0)
