"""Refuses an include that points back: rooms.py STAMP

Each room uses only those that its line names. The subjects of the features (the folders of src/commands) use each
other in one direction: what two of them need stands in the one that the other may use, or in a third.
"""

import pathlib
import re
import sys

rooms = {
    "src/base": "",
    "src/deployment": "src/base",
    "src/net": "src/base",
    "src/shell": "src/base",
    "src/shell/gtk": "src/shell src/base",
    "src/shell/headless": "src/shell src/base",
    "src/bridge": "src/shell src/net src/deployment src/base",
    "src/commands": "src/bridge src/shell src/net src/deployment src/base packages/chat-transfer packages/p2p",
    "src/application": "src/commands src/bridge src/shell src/net src/deployment src/base",
    "packages/chat-transfer": "src/base",
    "packages/p2p": "src/net src/base",
    "service": "src/net src/deployment src/base",
}


def room_of(file):
    """None for main.cpp, which may use everything."""
    return max((room for room in rooms if re.match(rf"{room}[/.]", file)), key=len, default=None)


def subject_of(file):
    found = re.match(r"src/commands/(\w+)/", file)
    return found and found[1]


def includes():
    """(file, what it includes) for all of our own, tests apart."""
    for source in (path for top in ("src", "packages", "service") for path in sorted(pathlib.Path(top).rglob("*.*"))):
        if source.suffix not in (".cpp", ".h") or source.name.endswith("_test.cpp"):
            continue
        for name in re.findall(r'^#include "(.+)"', source.read_text(), re.M):
            yield from ((source.as_posix(), top + name) for top in ("src/", "packages/", "")
                        if pathlib.Path(top + name).exists())


def circle(uses):
    """The first circle of subjects, as a list that ends where it begins."""
    for start in sorted(uses):
        ways = [[start]]
        seen = set()
        for way in ways:
            for subject in sorted(uses.get(way[-1], ())):
                if subject == start:
                    return way + [start]
                if subject not in seen:
                    seen.add(subject)
                    ways.append(way + [subject])
    return []


faults, uses = [], {}
for file, other in includes():
    room, used = room_of(file), room_of(other)
    if room and used != room and used not in rooms[room].split():
        faults.append(f"{file} includes {other}, but {room} may not use {used}.")
    subject, used = subject_of(file), subject_of(other)
    if subject and used and subject != used:
        uses.setdefault(subject, {}).setdefault(used, f"{file} includes {other}")
if way := circle(uses):
    faults.append(f"These subjects of src/commands use each other in a circle, {' > '.join(way)}:")
    faults += [f"    {uses[subject][used]}" for subject, used in zip(way, way[1:])]
if faults:
    sys.exit("\n".join(faults) + "\ncmake/rooms.py tells who may use whom.")
pathlib.Path(sys.argv[1]).touch()
