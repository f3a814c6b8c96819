"""Creates or updates a ZIP archive through the engine's own export, as another host would: make_zip.py <library>
<archive> <folder> [name...]. Without names everything in the folder goes in."""

import ctypes
import os
import sys


class Options(ctypes.Structure):
    """CompZipOptions of engine/api/zelbor.h."""

    _fields_ = [
        *[(name, ctypes.c_char_p) for name in ("dateText", "baseFolder", "workFolder")],
        *[(name, ctypes.c_int32) for name in """useWorkFolder encryption systemFiles dollar noExtraFields noFolders
            beforeDate afterDate verbose quiet crlfTwice crlf junkPaths grow utf8Names move deleteEntries update freshen
            junkPrefix latestTime comment adjust method""".split()],
        ("reserved", ctypes.c_char * 4),
        ("recursion", ctypes.c_int32),
        ("repair", ctypes.c_int32),
        ("levelLetter", ctypes.c_char),
        ("reservedToo", ctypes.c_char * 3),
        ("level", ctypes.c_int32),
    ]


class Names(ctypes.Structure):
    """CompZipList."""

    _fields_ = [("count", ctypes.c_int32), ("archive", ctypes.c_char_p), ("names", ctypes.POINTER(ctypes.c_char_p))]


def main():
    library, archive, folder, *names = map(os.fsencode, sys.argv[1:])
    options = Options(baseFolder=folder, systemFiles=1, recursion=1 if names else 2, levelLetter=b"6", level=6)
    wanted = Names(len(names), None, (ctypes.c_char_p * len(names))(*names))
    engine = ctypes.CDLL(os.fsdecode(library))
    sys.exit(min(engine.CompZip(None, archive, ctypes.byref(options), ctypes.byref(wanted), None, 0, None, None) & 0xFFFF, 255))


main()
