#!/usr/bin/env python3
"""Makes the signing key and the static files of an update site. docs/updates.md tells how to use it."""
import argparse
import html
import os
import platform
import re
import subprocess
import sys
import time
import zipfile
from pathlib import Path

# What each module package holds, the name by which its version line is known, its page, and its path in each language.
MODULES = {
    "engine": ("zelbor.so", "ZELBOR.DLL", "others/software.htm", "others/zelborarm64.exe", "others/zelborarm64_en.exe"),
    "stubs": ("bud*.exe", "BUDLHA.EXE", "others/software.htm", "others/budarc.exe", "others/budarc.exe"),
    "ftp": ("kav*ftp.so", "KAVFTP.DLL", "kavoro/add_modulearm64.htm", "kavoro/kavftpdllarm64.exe",
            "kavoro/kavftpdll_en_arm64.exe"),
}
# The same for libraries: the name in the version line, and the page.
LIBRARIES = {"tar64.so": ("TAR64.DLL", "tar64"), "7-zip64.so": ("7-ZIP64.DLL", "7-zip64"),
             "libunrar.so": ("UnRAR64.dll", "unrar64")}


def openssl(*arguments):
    return subprocess.run(["openssl", *map(str, arguments)], check=True, stdout=subprocess.PIPE).stdout


def version_of(file):
    found = re.search(rb"FileVersion\0(\d[\d.]*)\0", file.read_bytes())
    return found[1].decode() if found else sys.exit(f"{file} tells no version; give --version")


def replace(path, contents):
    """A server may be reading the site meanwhile."""
    path.parent.mkdir(parents=True, exist_ok=True)
    new = path.with_name(path.name + ".new")
    new.write_bytes(contents)
    new.replace(path)


def write_package(options, path, files, **facts):
    """Packs and signs `files`, which maps names in the package to paths, and gives the version line."""
    path.parent.mkdir(parents=True, exist_ok=True)
    new = path.with_name(path.name + ".new")
    with zipfile.ZipFile(new, "w", zipfile.ZIP_DEFLATED, compresslevel=options.level) as package:
        facts["processor"] = options.processor
        package.writestr("package.txt", "".join(f"{name}={value}\n" for name, value in facts.items()))
        for name, file in files.items():
            package.write(file, name)
    replace(path.with_name(path.name + ".sig"), openssl("pkeyutl", "-sign", "-rawin", "-inkey", options.key, "-in", new))
    new.replace(path)
    return f"[File:{path.name}][Size:{path.stat().st_size:,}][Ver:{facts['version']}]"


def announce(page, name, fields):
    """Puts the version line on the page, in place of an older one with that name."""
    kept = [line for line in page.read_text().splitlines() if f" {name} " not in line] if page.exists() else []
    line = f'<meta name="WWWC" content="{time.strftime("%Y/%m/%d %H:%M")} {name} {fields}">'
    replace(page, "\n".join([*kept, line, ""]).encode())


def web_folder(options):
    return options.site / ("en/archiver" if options.english else "archiver")


def make_key(options):
    if not options.key.exists():
        os.umask(0o077)
        openssl("genpkey", "-algorithm", "ed25519", "-out", options.key)
    print(openssl("pkey", "-in", options.key, "-pubout", "-outform", "DER")[-32:].hex())


def add_program(options):
    version = options.version or version_of(options.bin / "kavoro")
    folder = web_folder(options) / "kavoro"
    files = {str(file.relative_to(options.bin)): file for file in sorted(options.bin.rglob("*")) if file.is_file()}
    path = folder / ("beta" if options.beta else "") / f"kavoro-{version}.zip".lower()
    fields = write_package(options, path, files, kind="program", name="kavoro", version=version,
                           channel="beta" if options.beta else "release")
    notes = html.escape(options.notes.read_text(encoding="utf-8")) if options.notes else ""
    replace(folder / ("beta64.htm" if options.beta else "kavoro.htm"),
            f'<!DOCTYPE html>\n<meta charset="utf-8">\n<title>Kavoro {version}</title>\n<h1>Kavoro {version}</h1>\n'
            f'<pre>{notes}</pre>\n<a href="{path.relative_to(folder)}">{path.name}</a>\n'.encode())
    if not options.beta:
        for page in options.bin.glob("help/*"):
            replace(web_folder(options) / "help" / page.name, page.read_bytes())
    announce(folder / ("betaarm64.htm" if options.beta else "kavoroarm64.htm"), "KAVORO.EXE", fields)


def add_module(options):
    pattern, name, page, japanese, english = MODULES[options.module]
    files = {file.name: file for file in sorted(options.bin.glob(pattern))}
    if not files:
        sys.exit(f"{options.bin} holds no {pattern}")
    version = options.version or version_of(files.get("budlhaw.exe") or next(iter(files.values())))
    path = web_folder(options) / (english if options.english else japanese)
    fields = write_package(options, path, files, kind="module", name=pattern, version=version,
                           program=version_of(options.bin / "kavoro"))
    if options.notes:
        replace(path.with_name("fix_ftp64.txt" if options.module == "ftp" else "fix64.txt"), options.notes.read_bytes())
    announce(web_folder(options) / page, name, fields)


def add_library(options):
    if options.library.name not in LIBRARIES or not options.version:
        sys.exit(f"a library needs --version and one of the names {', '.join(LIBRARIES)}")
    name, page = LIBRARIES[options.library.name]
    folder = options.site / "archiver/lib"
    files = {file.name: file for file in [options.library, *options.documents]}
    fields = write_package(options, folder / f"{page}-{options.version}.zip".lower(), files, kind="library",
                           name=options.library.name, version=options.version)
    announce(folder / f"{page}.html", name, fields)
    announce(web_folder(options) / "others/arclib64.dat", name, fields)


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    commands = parser.add_subparsers(required=True)
    key = commands.add_parser("key", help="make the private key unless it exists, and print KAVORO_UPDATE_KEY")
    key.add_argument("key", type=Path)
    key.set_defaults(run=make_key)

    def package_command(name, run, text):
        command = commands.add_parser(name, help=text)
        command.add_argument("site", type=Path, help="the folder that the web server shows as its root")
        command.add_argument("key", type=Path)
        command.add_argument("--version", help="instead of the one that the file tells")
        command.add_argument("--processor", default=platform.machine(), help="as uname -m tells it")
        command.add_argument("--english", action="store_true", help="for builds with KAVORO_LANGUAGE=en")
        command.add_argument("--level", type=int, default=9, help="of the compression, 0 to 9")
        command.set_defaults(run=run)
        return command

    program = package_command("program", add_program, "add the whole program")
    program.add_argument("--beta", action="store_true")
    module = package_command("module", add_module, "add one of the program's own modules")
    module.add_argument("module", choices=MODULES)
    for command in (program, module):
        command.add_argument("bin", type=Path, help="the build's bin folder")
        command.add_argument("--notes", type=Path, help="a text that tells what has changed")
    library = package_command("library", add_library, "add a library of another maker")
    library.add_argument("library", type=Path)
    library.add_argument("documents", type=Path, nargs="*")
    options = parser.parse_args()
    options.run(options)


if __name__ == "__main__":
    main()
