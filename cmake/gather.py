"""Writes the lists of what the features declare, so that nobody has to maintain them.

gather.py features OUTPUT.cpp src/application/order.txt HEADERS…

    Finds these declarations in the headers of the features. Each must stand on a separate line:

        void add_commands(Commands& commands);   // the commands and events that pages know
        void on_start(App& app);                 // when the program starts
        void on_exit(App& app);                  // when it ends

    order.txt gives the order in which on_start and on_exit are called, by the names of the features' namespaces.
    Features that it doesn't name come last.

gather.py service OUTPUT.cpp SOURCES…

    Finds each `void add_…(StandIn& stand_in) {` in the stand-in for the outside services.
"""

import pathlib
import re
import sys


def declared(headers, pattern):
    """Returns (header, namespace, function) for each line that matches, sorted by namespace."""
    found = []
    for header in headers:
        namespace = None
        for line in pathlib.Path(header).read_text().splitlines():
            if opened := re.match(r"namespace (\S+) \{", line):
                namespace = opened[1]
            elif function := re.fullmatch(pattern, line):
                found.append((header, namespace, function[1]))
    return sorted(found, key=lambda entry: entry[1:])


def steps(kind, headers, order):
    """Returns (name, header, namespace) of the features with on_start or on_exit, in the order of order.txt."""
    found = [(namespace.split("::")[-1], header, namespace)
             for header, namespace, _ in declared(headers, rf"void (on_{kind})\(App& app\);")]
    names = re.search(rf"^{kind}:\n((?: .*\n)*)", order, re.MULTILINE)[1].split()
    if gone := set(names) - {name for name, *_ in found}:
        sys.exit(f"order.txt names features that have no on_{kind}: {' '.join(sorted(gone))}")
    return sorted(found, key=lambda step: names.index(step[0]) if step[0] in names else len(names))


def features(order_file, headers):
    order = re.sub(r" *#.*", "", pathlib.Path(order_file).read_text()) + "\n"
    commands = declared(headers, r"void (add_\w*commands)\(Commands& commands\);")
    start, exit_ = steps("start", headers, order), steps("exit", headers, order)

    included = {header for header, *_ in commands} | {header for _, header, _ in start + exit_}
    yield from (f'#include "{header.removeprefix("src/")}"' for header in sorted(included))
    yield '#include "application/features.h"\n\nnamespace desktop_lib {\n'
    yield "const Commands& all_commands() {\n    static const Commands commands = [] {\n        Commands all;"
    yield from (f"        {namespace}::{function}(all);" for _, namespace, function in commands)
    yield "        return all;\n    }();\n    return commands;\n}"
    for kind, entries in ("start", start), ("exit", exit_):
        yield f"\nstd::vector<Step> {kind}_steps() {{\n    return {{"
        yield from (f'        {{"{name}", {namespace}::on_{kind}}},' for name, _, namespace in entries)
        yield "    };\n}"
    yield "\n}  // namespace desktop_lib"


def service(sources):
    names = [name for source in sources
             for name in re.findall(r"^void (add_\w+)\(StandIn& stand_in\) \{", pathlib.Path(source).read_text(), re.M)]
    yield '#include "service/stand_in.h"\n\nnamespace korvel::service {\n'
    yield from (f"void {name}(StandIn& stand_in);" for name in names)
    yield "\nvoid add_all(StandIn& stand_in) {"
    yield from (f"    {name}(stand_in);" for name in names)
    yield "}\n\n}  // namespace korvel::service"


kind, output, *rest = sys.argv[1:]
lines = features(rest[0], rest[1:]) if kind == "features" else service(rest)
text = "\n".join(["// Written by the build: see cmake/gather.py.", *lines, ""])
output = pathlib.Path(output)
if not output.exists() or output.read_text() != text:
    output.write_text(text)
