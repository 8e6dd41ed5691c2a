"""Packs the built page into the program: embed_page.py FOLDER OUTPUT

Writes OUTPUT.cpp with a table of the folder's files, and OUTPUT.bin beside it with their content. Each
file is compressed with Brotli; equal files are stored once.
"""

import base64
import hashlib
import pathlib
import subprocess
import sys

folder, output = pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2])
cache = output.with_suffix(".cache")
cache.mkdir(parents=True, exist_ok=True)


def compress(path, digest):
    """Returns the compressed file. Large pictures take seconds, so unchanged files are not compressed again."""
    compressed = cache / digest
    if not compressed.exists():
        result = subprocess.run(["brotli", "--best", "--stdout", path], stdout=subprocess.PIPE, check=True)
        compressed.write_bytes(result.stdout)
    return compressed.read_bytes()


blob = bytearray()
places = {}
files, scripts = [], []
for path in sorted(path for path in folder.rglob("*") if path.is_file()):
    content = path.read_bytes()
    digest = hashlib.sha256(content)
    if digest.hexdigest() not in places:
        compressed = compress(path, digest.hexdigest())
        places[digest.hexdigest()] = f"{len(blob)}, {len(compressed)}, {len(content)}"
        blob += compressed
    name = "/" + path.relative_to(folder).as_posix()
    files.append(f'    {{"{name}", {places[digest.hexdigest()]}}},\n')
    if path.suffix == ".js":
        scripts.append(f'    "\'sha256-{base64.b64encode(digest.digest()).decode()}\'",\n')

output.with_suffix(".bin").write_bytes(blob)
output.with_suffix(".cpp").write_text(f"""#include "shell/embedded_files.h"

asm(R"(
    .section .rodata
page_bytes:
    .incbin "{output.with_suffix(".bin").as_posix()}"
    .previous
)");
extern "C" const char page_bytes[];

namespace korvel::shell {{

const EmbeddedFiles& embedded_page() {{
    static const EmbeddedFiles files(page_bytes, {{
{"".join(files)}    }}, {{
{"".join(scripts)}    }});
    return files;
}}

}}  // namespace korvel::shell
""")
for unused in cache.iterdir():
    if unused.name not in places:
        unused.unlink()
