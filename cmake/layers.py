"""Refuses includes that break the layers of the program: layers.py STAMP

Each layer is a folder in the table below. Its files may include only the layers in its line. The features (the files
and folders side by side in src/commands/<subject>) may use each other only in one direction, and so may the subjects.
If two of them need the same code, it belongs in the one that the other may use, or in a third. Writes the file STAMP if
everything is right.
"""

import pathlib
import re
import sys

layers = {
    "src/base": "",
    "src/deployment": "src/base",
    "src/net": "src/base boost/asio boost/beast",
    "src/shell": "src/base",
    "src/shell/gtk": "src/shell src/base",
    "src/shell/headless": "src/shell src/base",
    "src/bridge": "src/shell src/net src/deployment src/base",
    "src/commands": "src/bridge src/shell src/net src/deployment src/base packages/chat-transfer packages/p2p",
    "src/application": "src/commands src/bridge src/shell src/net src/deployment src/base",
    "packages/chat-transfer": "src/base",
    "packages/p2p": "src/net src/base",
    "service": "src/net src/deployment src/base",
    "boost/asio": "",
    "boost/beast": "",
}
kinds = {"subjects": r"src/commands/(\w+)/", "features": r"src/commands/(\w+/\w+)"}


def layer_of(file):
    """Returns the layer of a file, or None for main.cpp, which may include everything."""
    return max((layer for layer in layers if re.match(rf"{layer}[/.]", file)), key=len, default=None)


def includes():
    """Yields (file, included file) for our own code without its tests. Of other libraries, only Boost.Asio counts."""
    for source in (path for top in ("src", "packages", "service") for path in sorted(pathlib.Path(top).rglob("*.*"))):
        if source.suffix not in (".cpp", ".h") or source.name.endswith("_test.cpp"):
            continue
        for name in re.findall(r'^#include ["<](.+)[">]', source.read_text(), re.M):
            if name.startswith(("boost/asio", "boost/beast")):
                yield source.as_posix(), name
            yield from ((source.as_posix(), top + name) for top in ("src/", "packages/", "")
                        if pathlib.Path(top + name).exists())


def circle(uses):
    """Returns the first circle, as a list whose last element is the first one again, or an empty list."""
    for start in sorted(uses):
        ways = [[start]]
        seen = set()
        for way in ways:
            for used in sorted(uses.get(way[-1], ())):
                if used == start:
                    return way + [start]
                if used not in seen:
                    seen.add(used)
                    ways.append(way + [used])
    return []


faults, uses = [], {kind: {} for kind in kinds}
for file, other in includes():
    layer, used = layer_of(file), layer_of(other)
    if layer and used != layer and used not in layers[layer].split():
        faults.append(f"{file} includes {other}, but {layer} may not use {used}.")
    for kind, pattern in kinds.items():
        one, another = re.match(pattern, file), re.match(pattern, other)
        if one and another and one[1] != another[1]:
            uses[kind].setdefault(one[1], {}).setdefault(another[1], f"{file} includes {other}")
for kind in kinds:
    if way := circle(uses[kind]):
        faults.append(f"These {kind} of src/commands use each other in a circle, {' > '.join(way)}:")
        faults += [f"    {uses[kind][one][another]}" for one, another in zip(way, way[1:])]
if faults:
    sys.exit("\n".join(faults) + "\ncmake/layers.py tells who may use whom.")
pathlib.Path(sys.argv[1]).touch()
