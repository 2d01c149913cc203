"""Each program and folder names in USES whatever its files include, themselves or
through other headers; else it builds only by luck, and a change far away breaks it.

    includes_test.py folders.txt    what cmake/folder.cmake recorded, a line for each
"""

import functools
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent
LIBRARIES = {
    "SDL3/": "PkgConfig::SDL3", "benchmark/": "benchmark::benchmark", "ft2build.h": "PkgConfig::FREETYPE",
    "gtest/": "GTest::gtest", "jpeglib.h": "PkgConfig::JPEG", "nlohmann/": "nlohmann_json::nlohmann_json",
    "openssl/": "PkgConfig::CRYPTO", "pixman.h": "PkgConfig::PIXMAN", "stb/": "PkgConfig::STB", "zip.h": "PkgConfig::ZIP",
}


@functools.cache
def includes(path):
    """Our files and the libraries that one file names."""
    ours, libraries = [], set()
    for line in path.read_text(errors="replace").splitlines():
        if m := re.match(r'\s*#\s*include\s+"([^"]+)"', line):
            found = [p for p in (path.parent / m[1], ROOT / m[1]) if p.exists()]
            ours += found[:1]
        elif m := re.match(r"\s*#\s*include\s+<([^>]+)>", line):
            libraries |= {lib for prefix, lib in LIBRARIES.items() if m[1].startswith(prefix)}
    return ours, libraries


def main():
    folders = {}  # by directory: what is built there, of which one must be used
    records = []
    for line in pathlib.Path(sys.argv[1]).read_text().splitlines():
        kind, name, dir_, rest = line.split(" ", 3)
        sources, _, uses = rest.removeprefix("SOURCES").partition("USES")
        records.append((name, ROOT / dir_, sources.split(), {*uses.split(), name}))
        if kind == "folder":
            folders.setdefault(ROOT / dir_, set()).add(name)

    def home(path):
        if path.name.endswith("_test.h"):  # what tests share is all in the header
            return None
        return next((folders[d] for d in path.parents if d in folders), None)

    faults = set()
    for name, dir_, sources, uses in records:
        seen, todo = set(), [dir_ / s for s in sources if (dir_ / s).is_relative_to(ROOT)]
        while todo:
            path = todo.pop().resolve()
            if path in seen or not path.exists():
                continue
            seen.add(path)
            ours, libraries = includes(path)
            todo += ours
            faults |= {f"{name} does not use {lib}, which {path.relative_to(ROOT)} includes"
                       for lib in libraries if not any(u.startswith(lib) for u in uses)}
            if (there := home(path)) and not there & uses and dir_ not in path.parents:
                faults.add(f"{name} does not use {' or '.join(sorted(there))}, but includes {path.relative_to(ROOT)}")
    print(f"{len(records)} folders and programs", *sorted(faults), sep="\n")
    sys.exit(bool(faults) or len(records) < 100)


main()
