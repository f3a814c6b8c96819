"""site_transfer.py get|put <protocol> <port> <user> <key file> <remote folder> <local folder> <name>

Moves one folder with the libraries beside $KAVORO, as a host without windows would: the program itself reaches sites
only through its dialogs.
"""
import ctypes
import os
import sys

KEY_FILE_AT, GUESS_CODING = 127, 8


class Request(ctypes.Structure):
    """FtpSiteRequest of common/archives/ftp.h."""
    _pack_ = 1
    _fields_ = [(name, ctypes.c_char_p) for name in ("user", "password", "host", "folder", "uploads")] + [
        ("listed", ctypes.c_int32), ("port", ctypes.c_uint32), ("passive", ctypes.c_uint32), ("owner", ctypes.c_void_p),
        ("zone", ctypes.c_int32), ("log", ctypes.c_char_p), ("log_size", ctypes.c_uint32), ("entries", ctypes.c_void_p),
        ("coding", ctypes.c_uint8), ("sftp", ctypes.c_uint8)]


def library(name):
    return ctypes.CDLL(os.path.join(os.path.dirname(os.environ["KAVORO"]), name))


def main(way, protocol, port, user, key, remote, local, name):
    request = Request(user.encode(), b"none".ljust(KEY_FILE_AT, b"\0") + key.encode(), b"127.0.0.1", remote.encode(),
                      port=int(port), passive=1, coding=GUESS_CODING, sftp=protocol == "sftp")
    names = os.memfd_create("names")
    if way == "get":
        os.write(names, f"{remote}/{name}/\n".encode())
        command = ctypes.create_string_buffer(f'-x -o "{local}" @/dev/fd/{names}'.encode())
        return library("kavftp.so").RetFtp(None, ctypes.byref(request), command, 0) != 0
    os.write(names, "".join(f"{local}/{name}/{file}\n" for file in os.listdir(f"{local}/{name}")).encode())
    request.uploads, request.listed = f"/dev/fd/{names}\0{local}".encode(), 1
    return library("freshkit.so").FtpUpload(None, ctypes.byref(request)) != 1


sys.exit(main(*sys.argv[1:]))
