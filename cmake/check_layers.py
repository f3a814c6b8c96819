#!/usr/bin/env python3
"""Refuses an include that runs against the order of the folders in ARCHITECTURE.md. Run it in the project's root.

Tests, fuzz targets and the headers that only they include may use any folder.
"""
import re
import sys
from pathlib import Path

INCLUDE = re.compile(r'^#include "([^"]+/[^"]+)"', re.MULTILINE)


def read_order():
    """The rank of each folder within its deliverable, and what each deliverable may use of the others."""
    text = Path("ARCHITECTURE.md").read_text(encoding="utf-8")
    block = text.split("## The order of the folders")[1].split("```")[1]
    ranks, uses = {}, {}
    for top, rest in re.findall(r"^(\w+/) +(.*(?:\n +.*)*)", block, re.MULTILINE):
        order, _, others = rest.partition("uses")
        uses[top] = tuple(others.replace(",", " ").split())
        for rank, level in enumerate(order.split("<")):
            for name in level.replace(",", " ").split():
                ranks[top + ("" if name == "." else name)] = rank
    return ranks, uses


def folder_of(path):
    top, *below = Path(path).parent.parts
    return f"{top}/{below[0] if below else ''}"


def is_allowed(source, target, ranks, uses):
    here, there = folder_of(source), folder_of(target)
    top = source.split("/")[0] + "/"
    if not target.startswith(top):
        return target.startswith(uses.get(top, ()))
    return here == there or (here in ranks and there in ranks and ranks[there] < ranks[here])


def main():
    ranks, uses = read_order()
    tops = [top for top in Path().iterdir() if top.is_dir() and top.name != "build" and top.name[0] != "."]
    files = [path for top in tops for path in top.rglob("*") if path.suffix in (".h", ".cpp")]
    includes = {str(path): INCLUDE.findall(path.read_text(encoding="utf-8")) for path in files}
    product = [name for name in includes if not re.search(r"_(test|fuzz)\.cpp$|\.h$|/testing/", name)]
    for name in product:  # grows by the headers that it reaches
        product += [header for header in includes[name] if header in includes and header not in product]
    wrong = [f"{name} may not include {target}" for name in product for target in includes[name]
             if target in includes and not is_allowed(name, target, ranks, uses)]
    print(*wrong, sep="\n", end="\n" if wrong else "")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
