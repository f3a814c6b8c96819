"""Makes the corpus and times the jobs; started by ./bench/run."""

import itertools
import os
import random
import shutil
import statistics
import subprocess
import sys
import time
import zipfile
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
    for number in range(200_000):
        place = folder / f"{number // 500:03}"
        if number % 500 == 0:
            place.mkdir()
        (place / f"ファイル{number:06}.txt").write_bytes(text(200 + number % 1500, number % 97))


def text_files(folder):
    for number in range(8_000):
        place = folder / f"{number // 100:02}"
        if number % 100 == 0:
            place.mkdir()
        (place / f"{number:04}.txt").write_bytes(text(50_000, number))


def big_file(folder):
    with open(folder / "big.txt", "wb") as file:
        for number in range(40):
            file.write(text(10_000_000, number))


def huge_file(folder):
    """For ZIP alone, whose packers don't look far enough back to see that it repeats itself."""
    big = (SOURCES["big"]() / "big.txt").read_bytes()
    with open(folder / "huge.txt", "wb") as file:
        for part in big, big, big, big[:300_000_000]:
            file.write(part)


def noise(folder):
    with open(folder / "noise.bin", "wb") as file:
        for _ in range(20):
            file.write(os.urandom(10_000_000))


OUT = CORPUS / "out"
EMPTIED = [OUT]  # before every run


def packed(name, file, command):
    """An archive that another tool made of a part of the corpus."""
    source = SOURCES[name]()
    return make(f"{name}-{file}", lambda part: subprocess.run(
        [*command, part / file, "."], cwd=source, check=True, stdout=subprocess.DEVNULL)) / file


SOURCES = {
    "small": lambda: make("small", small_files),
    "text": lambda: make("text", text_files),
    "big": lambda: make("big", big_file),
    "huge": lambda: make("huge", huge_file),
    "noise": lambda: make("noise", noise),
}


def shell(line):
    return ["sh", "-c", line]


# Each job: its name and for each tool a command. The commands start in the corpus; OUT is emptied before every run.


def zip_jobs():
    for name in "small", "text", "huge", "noise":
        made = packed(name, "a.zip", ["zip", "-qr"])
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
            "bsdtar": shell(f"exec bsdtar -xOf '{made}' >/dev/null"),
        }
        tools = {
            "kavoro": [KAVORO, "-a", OUT / "a.zip", name],
            "zip": ["zip", "-6qr", OUT / "a.zip", name],
            "7z": ["7z", "a", "-tzip", "-mx=5", "-bso0", OUT / "a.zip", name],
            "bsdtar": ["bsdtar", "-acf", OUT / "a.zip", name],
        }
        if name == "huge":  # the others take minutes
            tools = {"kavoro": tools["kavoro"]}
            tools["pigz"] = shell(f"pigz -c huge/huge.txt >'{OUT}/a.gz'")
        if name == "noise":
            tools["zip -0"] = ["zip", "-0qr", OUT / "a.zip", name]
        yield f"zip-create-{name}", tools
    for method in "Deflate64", "PPMd":
        made = packed("text", f"{method}.zip", ["7z", "a", "-tzip", f"-mm={method}", "-mx=1", "-bso0", "-bsp0"])
        yield f"zip-test-{method}", {"kavoro": [KAVORO, "-t", made], "7z": ["7z", "t", "-bso0", made]}
    # One small file in a large archive: every tool starts with a copy of its own.
    start = f"cp --reflink=auto '{packed('text', 'a.zip', ['zip', '-qr'])}' '{OUT}/a.zip' && cd text && exec "
    yield "zip-update", {
        "kavoro": shell(start + f"'{KAVORO}' -a '{OUT}/a.zip' 00/0000.txt"),
        "zip": shell(start + f"zip -q '{OUT}/a.zip' 00/0000.txt"),
        "7z": shell(start + f"7z u -bso0 '{OUT}/a.zip' 00/0000.txt"),
    }
    made = packed("small", "a.zip", ["zip", "-qr"])
    yield "zip-list", {
        "kavoro": [KAVORO, "-clp", made],
        "zipinfo": ["zipinfo", "-1", made],
        "unzip": ["unzip", "-l", made],
        "7z": ["7z", "l", made],
        "bsdtar": ["bsdtar", "-tvf", made],
    }


def tar_jobs():
    for packer, ending in {"gzip": "gz", "zstd": "zst", "xz": "xz"}.items():
        made = packed("text", f"a.tar.{ending}", ["tar", "-I", packer, "-cf"])
        yield f"tar-extract-{packer}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "tar": ["tar", "-xf", made, "-C", OUT],
            "bsdtar": ["bsdtar", "-xf", made, "-C", OUT],
        }
    made = packed("text", "a.tar.bz2", ["tar", "-I", "lbzip2", "-cf"])
    yield "tar-extract-bzip2", {
        "kavoro": [KAVORO, "-x", made, OUT],
        "lbzip2": ["tar", "-I", "lbzip2", "-xf", made, "-C", OUT],
        "bsdtar": ["bsdtar", "-xf", made, "-C", OUT],
    }
    for packer, ending in {"pigz": "gz", "lbzip2 -6": "bz2", "zstd -T0 -6": "zst", "xz -T0 -6": "xz"}.items():
        yield f"tar-create-{packer.split()[0]}", {
            "kavoro": [KAVORO, "-a", f"{OUT}/a.tar.{ending}", "text"],
            "tar": ["tar", "-I", packer, "-cf", f"{OUT}/b.tar.{ending}", "text"],
        }


def lzh_jobs():
    for name in "text", "big":
        made = packed(name, "a.lzh", ["jlha", "aqo5"])
        yield f"lzh-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "jlha": ["jlha", f"xqw={OUT}", made],
            "lhasa": ["lhasa", f"xqw={OUT}", made],
            "7z": ["7z", "x", "-bso0", f"-o{OUT}", made],
        }
        yield f"lzh-create-{name}", {
            "kavoro": [KAVORO, "-a", OUT / "a.lzh", name],
            "jlha": ["jlha", "aqo5", OUT / "a.lzh", name],
        }


def cab_jobs():
    for name in "text", "big":
        # gcab takes no folders.
        made = packed(name, "a.cab", shell('find . -type f -printf "%P\\n" | sort | xargs gcab -c -z "$0"'))
        yield f"cab-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "cabextract": ["cabextract", "-q", "-d", OUT, made],
            "7z": ["7z", "x", "-bso0", f"-o{OUT}", made],
        }
        yield f"cab-create-{name}", {
            "kavoro": [KAVORO, "-a", OUT / "a.cab", name],
            "gcab": shell(f"find {name} -type f | sort | xargs gcab -c -z {OUT / 'a.cab'}"),
        }


def seven_zip_jobs():
    for name in "small", "text":
        made = packed(name, "a.7z", ["7z", "a", "-mx=1", "-bso0", "-bsp0"])
        yield f"7z-create-{name}", {
            "kavoro": [KAVORO, "-a", OUT / "a.7z", name],
            "7z": ["7z", "a", "-mx=1", "-bso0", "-bsp0", OUT / "a.7z", name],
        }
        yield f"7z-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "7z": ["7z", "x", "-bso0", "-bsp0", f"-o{OUT}", made],
        }
    yield "7z-one-folder", {
        "kavoro": [KAVORO, "-x", made, OUT, "20"],
        "7z": ["7z", "x", "-bso0", "-bsp0", f"-o{OUT}", made, "20"],
    }


def disc_jobs():
    for name in "big", "small":
        made = packed(name, "a.iso", ["genisoimage", "-quiet", "-R", "-J", "-joliet-long", "-input-charset", "utf-8", "-o"])
        yield f"disc-extract-{name}", {
            "kavoro": [KAVORO, "-x", made, OUT],
            "7z": ["7z", "x", "-bso0", "-bsp0", f"-o{OUT}", made],
            "bsdtar": ["bsdtar", "-xf", made, "-C", OUT],
        }
    yield "disc-list", {
        "kavoro": [KAVORO, "-clp", made],
        "7z": ["7z", "l", made],
        "bsdtar": ["bsdtar", "-tvf", made],
    }


def sfx_jobs():
    """A Linux self-extractor, beside the usual tool on the same file."""
    for name, family, number in ("small", "zip", 3), ("text", "zip", 3), ("big", "zip", 3), ("text", "cab", 5):
        made = make(f"{name}-{family}.run", lambda part: subprocess.run(
            [KAVORO, "-a", f"/A:{number}", part / "a.run", SOURCES[name]()], check=True, stdout=subprocess.DEVNULL,
            env={**os.environ, "DISPLAY": "", "WAYLAND_DISPLAY": ""})) / "a.run"
        usual = ["unzip", "-qq", made, "-d", OUT] if family == "zip" else ["cabextract", "-q", "-d", OUT, made]
        yield f"sfx-{family}-{name}", {"kavoro": [made, "-y", "-o", OUT], usual[0]: usual}


def hash_jobs():
    """With a second, tiny file the digest of all data is worked out, too."""
    huge = SOURCES["huge"]() / "huge.txt"
    tiny = make("tiny", lambda part: (part / "tiny.txt").write_bytes(b"tiny")) / "tiny.txt"
    yield "hash-huge", {
        "kavoro": [KAVORO, "-crc32", huge, tiny],
        "openssl": ["openssl", "dgst", "-sha256", huge, tiny],
        "sha256sum": ["sha256sum", huge, tiny],
    }


def site_files(folder):
    for number in range(2_000):
        (folder / f"{number:04}.bin").write_bytes(text(200 + number * 7 % 8000, number % 97))


def site_tools(protocol, way, name, port, user, served, key):
    """Downloads come from the served folder itself, uploads go into its folder "in"."""
    remote, local = (served, OUT) if way == "get" else (f"{served}/in", CORPUS)
    tools = {"kavoro": [sys.executable, Path(__file__).resolve().with_name("site_transfer.py"), way, protocol, port, user,
                        key, remote, local, name]}
    if protocol == "sftp":
        batch = f"get -r {remote}/{name} {local}" if way == "get" else f"put -r {local}/{name} {remote}"
        tools["sftp"] = shell(f"echo '{batch}' | sftp -q -b - -i '{key}.own' -P {port} "
                              f"-o UserKnownHostsFile='{CORPUS}/home/.ssh/known_hosts' {user}@127.0.0.1")
    else:
        address, files = f"ftp://127.0.0.1:{port}/%2F{remote[1:]}/{name}/", sorted(os.listdir(CORPUS / name))
        words = [word for file in files for word in (
            ("-O", address + file) if way == "get" else ("-T", f"{name}/{file}", address))]
        # In passive mode curl 7.88 sleeps before many of the files, so it gets its faster way.
        tools["curl"] = ["curl", "-sS", "-P", "-", "--fail-early", "--ftp-create-dirs", "--output-dir", OUT, *words]
    return {tool: ["env", f"HOME={CORPUS}/home", *command] for tool, command in tools.items()}


def site_jobs():
    root = Path(__file__).resolve().parent.parent
    sources = [SOURCES["huge"](), make("few", site_files)]
    (CORPUS / "home/.ssh").mkdir(parents=True, exist_ok=True)
    for protocol, kind in ("ftp", "vsftpd"), ("sftp", "sshd"):
        command = [root / "ftp/testing/serve.py", kind, Path(KAVORO).parent.parent / "servers"]
        with subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as server:
            port, user, served, _, key = server.stdout.readline().split()
            for source in sources:
                shutil.copytree(source, f"{served}/{source.name}")
                EMPTIED.append(f"{served}/in/{source.name}")
            os.mkdir(f"{served}/in")
            shutil.chown(f"{served}/in", os.stat(served).st_uid)
            if protocol == "sftp":
                shutil.copy(key, key + ".own")  # sftp takes no key that belongs to another user
                host_key = Path(key).with_name("host.pub").read_text()
                (CORPUS / "home/.ssh/known_hosts").write_text(f"[127.0.0.1]:{port} {host_key}")
            for way, source in itertools.product(("get", "put"), sources):
                yield f"site-{protocol}-{way}-{source.name}", site_tools(protocol, way, source.name, port, user, served, key)


def name_archives(folder):
    contents = text(200, 0)
    for number in range(2_000):
        with zipfile.ZipFile(folder / f"{number:04}.zip", "w", zipfile.ZIP_DEFLATED) as archive:
            for entry in range(100):
                archive.writestr(f"docs/{entry // 10}/file{number}-{entry}.txt", contents)


def text_archives(folder):
    files = sorted(SOURCES["text"]().glob("*/*.txt"))
    for number in range(200):
        with zipfile.ZipFile(folder / f"{number:03}.zip", "w", zipfile.ZIP_DEFLATED) as archive:
            for file in files[number * 40:(number + 1) * 40]:
                archive.writestr(file.name, file.read_bytes() + (b" the needle" if file.stem.endswith("77") else b""))


def many_texts(folder):
    for number in range(10_000):
        (folder / f"{number:05}.txt").write_bytes(text(10_000, number) + (b" the needle" if number % 100 == 77 else b""))


SOURCES["many"] = lambda: make("many", many_texts)


def search_jobs():
    """The search has no form for the terminal, so a small program runs it without its window."""
    search = Path(KAVORO).parent.parent / "tests" / "search_bench"
    names = make("search-names", name_archives)
    yield "search-names", {
        "kavoro": [search, names, "*-77.txt"],
        "zipinfo": shell(f"for zip in '{names}'/*.zip; do zipinfo -1 \"$zip\"; done | grep -i -- '-77.txt$'"),
    }
    texts = make("search-text", text_archives)
    yield "search-text", {
        "kavoro": [search, texts, "*", "the needle"],
        # It would stop at the first hit if it saw that nobody reads its output.
        "ugrep": shell(f"ugrep -z -r -l -i -F 'the needle' '{texts}' | cat"),
    }
    for file, packer in {"a.7z": ["7z", "a", "-mx=3", "-bso0", "-bsp0"], "a.tar.xz": ["tar", "-I", "xz -3", "-cf"]}.items():
        solid = packed("many", file, packer)
        yield f"search-solid-{file[2:]}", {
            "kavoro": [search, solid.parent, "*", "the needle"],
            "kavoro -t": [KAVORO, "-t", solid],
        }


FAMILIES = {"site": site_jobs, "search": search_jobs, "sfx": sfx_jobs, "hash": hash_jobs, "zip": zip_jobs, "tar": tar_jobs, "lzh": lzh_jobs, "cab": cab_jobs, "7z": seven_zip_jobs, "disc": disc_jobs}


def jobs(wanted):
    for family, its_jobs in FAMILIES.items():
        if not wanted or any(word.startswith(family) for word in wanted):
            yield from its_jobs()


def seconds(command):
    for folder in EMPTIED:
        shutil.rmtree(folder, ignore_errors=True)
    OUT.mkdir(parents=True)
    start = time.monotonic()
    done = subprocess.run(command, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, check=False, cwd=CORPUS)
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
