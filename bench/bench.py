"""Makes the corpus and times the jobs; started by ./bench/run."""

import itertools
import os
import random
import shutil
import statistics
import subprocess
import sys
import time
from pathlib import Path

CORPUS = Path(os.environ["CORPUS"])
KAVORO = os.environ["KAVORO"]
RUNS = int(os.environ.get("KAVORO_BENCH_RUNS", "3"))
WORDS = [bytes(random.Random(n).choices(b"abcdefghijklmnopqrstuvwxyz", k=2 + n % 9)) for n in range(20_000)]
SPREAD = list(itertools.accumulate(1 / (n + 3) for n in range(len(WORDS))))


def text(size, seed):
    """Made-up words, as unevenly spread as in real prose: packs to about a third."""
    return b" ".join(random.Random(seed).choices(WORDS, cum_weights=SPREAD, k=size // 5 + 1))[:size]


def make(name, build):
    """A part of the corpus, made once."""
    place = CORPUS / name
    if not place.exists():
        print(f"making {name}", file=sys.stderr)
        part = CORPUS / (name + ".part")
        shutil.rmtree(part, ignore_errors=True)
        part.mkdir(parents=True)
        build(part)
        part.rename(place)
    return place


def small_files(folder):
    for number in range(50_000):
        place = folder / f"{number // 500:03}"
        if number % 500 == 0:
            place.mkdir()
        (place / f"ファイル{number:05}.txt").write_bytes(text(200 + number % 1500, number % 97))


def text_files(folder):
    for number in range(4_000):
        place = folder / f"{number // 100:02}"
        if number % 100 == 0:
            place.mkdir()
        (place / f"{number:04}.txt").write_bytes(text(50_000, number))


def big_file(folder):
    with open(folder / "big.txt", "wb") as file:
        for number in range(40):
            file.write(text(10_000_000, number))


def noise(folder):
    with open(folder / "noise.bin", "wb") as file:
        for _ in range(20):
            file.write(os.urandom(10_000_000))


def zipped(name, source):
    return make(name + "-zip", lambda part: subprocess.run(["zip", "-qr", part / "a.zip", "."], cwd=source, check=True)) / "a.zip"


def tarred(name, source, packer):
    return make(f"{name}-tar-{packer}", lambda part: subprocess.run(
        ["tar", "-cf", part / "a.tar", "-I", packer, "."], cwd=source, check=True)) / "a.tar"


def lzh(name, source):
    return make(name + "-lzh", lambda part: subprocess.run(["jlha", "aqo5", part / "a.lzh", "."], cwd=source, check=True)) / "a.lzh"


OUT = CORPUS / "out"


# Each job: its name and for each tool a command; OUT is emptied before every run.


def zip_jobs():
    sets = {
        "small": make("small", small_files),
        "text": make("text", text_files),
        "big": make("big", big_file),
        "noise": make("noise", noise),
    }
    for name, source in sets.items():
        made = zipped(name, source)
        yield f"zip-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "unzip": ["unzip", "-qq", made, "-d", OUT],
            "7z": ["7z", "x", "-bso0", f"-o{OUT}", made],
            "bsdtar": ["bsdtar", "-xf", made, "-C", OUT],
        }
        yield f"zip-test-{name}", {
            "kavoro": [KAVORO, "-t", made],
            "unzip": ["unzip", "-tqq", made],
            "7z": ["7z", "t", "-bso0", made],
            "bsdtar": ["sh", "-c", 'exec bsdtar -xOf "$0" >/dev/null', made],
        }
    for packer in "gzip", "zstd", "xz":
        made = tarred("text", sets["text"], packer)
        yield f"tar-extract-{packer}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "tar": ["tar", "-xf", made, "-C", OUT],
            "bsdtar": ["bsdtar", "-xf", made, "-C", OUT],
        }
    for name in ("text", "big"):
        made = lzh(name, sets[name])
        yield f"lzh-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "jlha": ["jlha", "xqw=" + str(OUT), made],
            "lhasa": ["lhasa", f"xqw={OUT}", made],
            "7z": ["7z", "x", "-bso0", f"-o{OUT}", made],
        }
        yield f"lzh-pack-{name}", {
            "kavoro": [KAVORO, "-a", "/A:0", OUT / "a.lzh", sets[name]],
            "jlha": ["jlha", "aqo5", OUT / "a.lzh", sets[name]],
        }
    made = zipped("small", sets["small"])
    yield "zip-list", {
        "kavoro": [KAVORO, "-clp", made],
        "unzip": ["unzip", "-l", made],
        "7z": ["7z", "l", made],
        "bsdtar": ["bsdtar", "-tvf", made],
    }


def engine_command(text, archive_type):
    """A command for the engine library alone; the program has no request for it."""
    call = "import ctypes, sys; sys.exit(ctypes.CDLL(sys.argv[1]).RetArc(None, sys.argv[2].encode(), None, 0, int(sys.argv[3])))"
    return [sys.executable, "-S", "-E", "-c", call, Path(KAVORO).with_name("zelbor.so"), text, str(archive_type)]


def seven_zip_jobs():
    small = make("small", small_files)
    yield "7z-create-small", {
        "kavoro": engine_command(f'a -mx=5 "{OUT}/a.7z" "{small}" "*"', 22),
        "7z": ["7z", "a", "-mx=5", "-bso0", "-bsp0", f"{OUT}/a.7z", f"{small}/."],
    }
    for name, source in {"small": small, "text": make("text", text_files)}.items():
        made = make(name + "-7z", lambda part: subprocess.run(
            ["7z", "a", "-mx=1", "-bso0", "-bsp0", part / "a.7z", "."], cwd=source, check=True)) / "a.7z"
        yield f"7z-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "7z": ["7z", "x", "-bso0", "-bsp0", f"-o{OUT}", made],
        }
    yield "7z-one-folder", {
        "kavoro": [KAVORO, "-x", made, OUT, "20"],
        "7z": ["7z", "x", "-bso0", "-bsp0", f"-o{OUT}", made, "20"],
    }


FAMILIES = {"zip": zip_jobs, "7z": seven_zip_jobs}


def jobs(wanted):
    for family, its_jobs in FAMILIES.items():
        if not wanted or any(word.startswith(family) for word in wanted):
            yield from its_jobs()


def seconds(command):
    shutil.rmtree(OUT, ignore_errors=True)
    OUT.mkdir(parents=True)
    start = time.monotonic()
    done = subprocess.run(command, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, check=False)
    spent = time.monotonic() - start
    if done.returncode != 0:
        raise RuntimeError(f"{command[0]} ended with {done.returncode}: {done.stderr.decode(errors='replace')[-500:]}")
    return spent


def main():
    wanted = sys.argv[1:]
    print(f"{'job':24}{'tool':10}{'seconds':>9}{'ratio':>8}   (ratio: this tool's time / kavoro's)")
    for name, tools in jobs(wanted):
        if wanted and not any(name.startswith(word) for word in wanted):
            continue
        times = {tool: [] for tool in tools}
        for run in range(RUNS + 1):
            for tool, command in tools.items():
                spent = seconds(command)
                if run:  # the first run warms the caches
                    times[tool].append(spent)
        own = statistics.median(times["kavoro"])
        for tool in tools:
            middle = statistics.median(times[tool])
            print(f"{name:24}{tool:10}{middle:9.3f}{middle / own:8.2f}")
    shutil.rmtree(OUT, ignore_errors=True)


main()
