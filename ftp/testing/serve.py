#!/usr/bin/python3
"""serve.py <kind> <folder with the unpacked servers> [quirk]...

Runs a real server on the loopback address for a test or the benchmark, until its standard input ends. Prints one line:
port, user, the served folder, that folder's path on the site, and the private key. The kinds are vsftpd (anonymous),
pyftpdlib and proftpd (password "secret") and sshd. Quirks make pyftpdlib misbehave; for the others they are lines of the
configuration.
"""
import grp
import logging
import os
import pwd
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time
import warnings
from pathlib import Path

HOST = "127.0.0.1"
SECRET = "$1$kavoro$YP.fEIrvG.K8lp9jubUsT1"  # "secret", as ProFTPD reads it


def quirky_handler(quirks):
    from pyftpdlib.handlers import DTPHandler, FTPHandler, PassiveDTP

    bad_second = [quirk for quirk in quirks if quirk.startswith("second-")]  # listing

    class SlowReader(DTPHandler):
        ac_in_buffer_size = 8192

        def handle_read_event(self):
            time.sleep(0.02)
            super().handle_read_event()

    class SmallWindow(PassiveDTP):
        def listen(self, backlog):
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 8192)
            super().listen(backlog)

    class Handler(FTPHandler):
        auth_failed_timeout = 0
        absences = 0
        breaks = 2 if bad_second else 1
        stored = lists = 0
        stores_late = is_utf8 = False
        written = {}

        def on_connect(self):
            if Handler.absences:
                Handler.absences -= 1
                self.close()

        def answer_with(self, text):
            self.push_dtp_data(text.encode(), cmd="LIST")

        def ftp_LIST(self, path):
            Handler.lists += 1
            if "tires" in quirks and Handler.lists > 3:
                return self.leave()
            if "fades" in quirks and Handler.lists > 1:
                return self.answer_with("-rw-r--r-- 1 u g 4 Jan  1  2020 ha" if Handler.lists == 2 else "")
            if bad_second and self.breaks_now():
                if bad_second[0] == "second-refused":
                    return self.respond("450 Not now.")
                listing = b"".join(self.fs.format_list(path, self.fs.listdir(path))).decode()
                return self.answer_with(listing[:-5] if bad_second[0] == "second-halved" else "")
            if "asked-for-utf8" in quirks and not self.is_utf8:
                listing = b"".join(self.fs.format_list(path, self.fs.listdir(path))).decode()
                return self.push_dtp_data(listing.encode("cp932", "replace"), cmd="LIST")
            if "dos" in quirks:
                return self.answer_with("01-31-24  03:04PM       <DIR>          docs\r\n"
                                        "01-31-24  12:04AM                    5 a b.txt\r\n")
            if "cut" in quirks:
                return self.answer_with(next(self.fs.format_list(path, sorted(self.fs.listdir(path)))).decode())
            if "ls" in quirks:  # which writes its errors into the listing
                if not os.stat(path).st_mode & 0o400:
                    return self.answer_with(".: Permission denied\r\n")
                itself = "drwxr-xr-x 1 u g 4 Jan  1  2020 .\r\n"
                return self.answer_with(itself + b"".join(self.fs.format_list(path, self.fs.listdir(path))).decode())
            if "open-end" in quirks:
                return self.answer_with(b"".join(self.fs.format_list(path, self.fs.listdir(path))).decode().rstrip())
            if "hostile" in quirks:
                names = ["../up.txt", "/abs.txt", "a/../../in.txt", "..", "good.txt"]
                return self.answer_with("".join(f"-rw-r--r-- 1 u g 4 Jan  1  2020 {name}\r\n" for name in names))
            if "bottomless" in quirks:
                return self.answer_with("drwxr-xr-x 1 u g 4 Jan  1  2020 deeper\r\n")
            return super().ftp_LIST(path)

        def ftp_MLSD(self, path):
            if "names-itself" in quirks:
                facts = b"".join(self.fs.format_mlsx(path, self.fs.listdir(path), "", ["type"])).decode()
                return self.answer_with(f"Type=cdir; {os.path.basename(path)}\r\n{facts}")
            return super().ftp_MLSD(path)

        def ftp_CWD(self, path):
            if "bottomless" in quirks:
                return self.respond("250 Fine.")
            if "no-root" in quirks and self.fs.fs2ftp(path) in ("/", "/home"):
                return self.respond("550 Not for you.")
            return super().ftp_CWD(path)

        def ftp_USER(self, line):
            if "secure" in quirks:
                return self.respond("530 Non-anonymous sessions must use encryption.")
            if "strict" in quirks:
                return self.respond(f"530 User {line} cannot log in.")
            return super().ftp_USER(line)

        def on_login(self, username):
            if "no-root" in quirks:
                self.fs.cwd = "/home/me"

        def ftp_MKD(self, path):
            if "rivals" in quirks:
                os.mkdir(path)
            return super().ftp_MKD(path)

        def ftp_RETR(self, file):
            if "leaves" in quirks and file.endswith("last"):
                return self.leave()
            if file.endswith("locked"):
                self.respond("150 Here it comes.")
                self._shutdown_connecting_dtp()
                if self.data_channel:
                    self.data_channel.close()
                return self.respond("550 Another program uses it.")
            if "short" in quirks or "hostile" in quirks:
                return self.answer_with("good")
            if "hang" in quirks:
                return self.respond("150 In a moment.")
            if "drop" in quirks:
                self.respond("150 Here it comes.")
                return self.ioloop.call_later(0.05, self.close)
            if file.endswith(".log"):
                Path(file).write_bytes(Path(file).read_bytes() + b" and one more")
            return super().ftp_RETR(file)

        def ftp_STOR(self, file, mode="w"):
            exists = os.path.exists(file)
            self.stores_late = "late" in quirks
            if "closed" in quirks and not exists:
                return self.respond("550 No new files here.")
            if "leaves" in quirks and file.endswith("last"):
                return self.leave()
            if "renames" in quirks and exists:
                file += ".1"
            if "unreachable" in quirks and exists and self.breaks_now():
                Path(file).write_bytes(b"")
                return self.respond("425 Can't open data connection.")
            if "full" in quirks or ("full-once" in quirks and self.breaks_now()):
                Path(file).write_bytes(b"")
                return self.respond("552 Quota exceeded.")
            if "drop" in quirks or ("break" in quirks and exists and self.breaks_now()):
                Path(file).write_bytes(b"" if "mute" in quirks else b"half")
                if "mute" not in quirks:
                    self.respond("150 Send it.")
                return self.leave()
            return super().ftp_STOR(file, mode)

        def on_file_received(self, file):
            Handler.stored += 1
            if "halves" in quirks or f"halves-{Handler.stored}" in quirks:
                os.truncate(file, os.path.getsize(file) // 2)
            if "rewrites" in quirks:
                Path(file).write_bytes(b"smaller")
            if "adds" in quirks:
                Path(file).write_bytes(Path(file).read_bytes() + b" and a greeting")
            if "lags" in quirks:
                self.written[file] = Path(file).read_bytes()
                os.truncate(file, os.path.getsize(file) // 2)

        def breaks_now(self):
            Handler.breaks -= 1
            return Handler.breaks == 0

        def leave(self):
            Handler.absences = "away" in quirks
            self.close()

        def ftp_SITE_CHMOD(self, path, mode):
            if "bsd" in quirks and int(mode, 8) > 0o777:
                return self.respond("501 CHMOD: Mode value must be between 0 and 0777")
            return self.respond("500 No.") if "no-chmod" in quirks else super().ftp_SITE_CHMOD(path, mode)

        def ftp_RNTO(self, path):
            if "break-exchange" in quirks and not path.endswith(".part") and not os.path.exists(path) and self.breaks_now():
                return self.leave()
            if "break-early" in quirks and path.endswith(".part") and self.breaks_now():
                return self.leave()
            if "no-replace" in quirks and os.path.exists(path):
                return self.respond("550 It exists.")
            return super().ftp_RNTO(path)

        def respond(self, answer, **options):
            if self.stores_late and answer.startswith("226"):
                return self.ioloop.call_later(7, super().respond, answer, **options)
            if "cut" in quirks and answer.startswith("226"):
                answer = "226-Options: -a -l\r\n226 Output truncated to 1 matches"
            if "talkative" in quirks and answer.startswith("227"):
                answer = "227-A port opens.\r\n227 " + answer[answer.index("("):]
            super().respond(answer, **options)

        def ftp_MLST(self, path):
            if "old" in quirks:
                return self.respond("500 What?")
            super().ftp_MLST(path)
            while self.written:
                written, contents = self.written.popitem()
                Path(written).write_bytes(contents)

        def ftp_MDTM(self, path):
            return self.respond("500 What?") if "timeless" in quirks else super().ftp_MDTM(path)

        def ftp_OPTS(self, line):
            if "asked-for-utf8" not in quirks or not line.startswith("UTF8"):
                return super().ftp_OPTS(line)
            self.is_utf8 = line == "UTF8 ON"
            self.respond("200 OPTS UTF8 command successful.")

        def ftp_SYST(self, line):
            return self.respond("215 Windows_NT") if "windows" in quirks else super().ftp_SYST(line)

        def ftp_NOOP(self, line):
            if "forgetful" in quirks:
                return self.close()
            return None if "forgotten" in quirks else super().ftp_NOOP(line)

    if "slow" in quirks:
        Handler.dtp_handler, Handler.passive_dtp = SlowReader, SmallWindow
    if "misleading" in quirks:
        Handler.masquerade_address = "192.0.2.1"
    return Handler


def folding_disk():
    from pyftpdlib.filesystems import AbstractedFS

    class FoldingDisk(AbstractedFS):
        """Takes "A" and "a" for one name, as Windows and Macs do."""

        def ftp2fs(self, ftppath):
            path = Path(self.root)
            for part in Path(self.ftpnorm(ftppath)).parts[1:]:
                names = os.listdir(path) if path.is_dir() else []
                path /= next((name for name in names if name.lower() == part.lower()), part)
            return str(path)

    return FoldingDisk


def start_pyftpdlib(served, quirks):
    warnings.simplefilter("ignore")
    from pyftpdlib.authorizers import DummyAuthorizer
    from pyftpdlib.servers import FTPServer

    logging.basicConfig(level=logging.CRITICAL)
    handler = quirky_handler(quirks)
    if "folds" in quirks:
        handler.abstracted_fs = folding_disk()
    handler.authorizer = DummyAuthorizer()
    handler.authorizer.add_user("tester", "secret", str(served), perm="elradfmwMT")
    server = FTPServer((HOST, 0), handler)
    server.max_cons_per_ip = 1 if "single" in quirks else 0
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.address[1]


def vsftpd_command(program, work, port, account):
    settings = dict(listen="YES", listen_address=HOST, listen_port=port, run_as_launching_user="YES", background="NO",
                    seccomp_sandbox="NO", anonymous_enable="YES", ftp_username=account.pw_name, anon_root=work / "served",
                    anon_world_readable_only="NO", write_enable="YES", anon_upload_enable="YES", anon_umask="022",
                    anon_mkdir_write_enable="YES", anon_other_write_enable="YES")
    (work / "vsftpd.conf").write_text("".join(f"{name}={value}\n" for name, value in settings.items()))
    return [program, work / "vsftpd.conf"]


def sshd_command(program, work, port, _account):
    settings = dict(ListenAddress=f"{HOST}:{port}", HostKey=work / "host", AuthorizedKeysFile=work / "key.pub",
                    StrictModes="no", UsePAM="no", PidFile="none", Subsystem="sftp internal-sftp", LogLevel="ERROR")
    (work / "sshd.conf").write_text("".join(f"{name} {value}\n" for name, value in settings.items()))
    return [program, "-D", "-e", "-f", work / "sshd.conf"]


def proftpd_command(program, work, port, account):
    (work / "users").write_text(f"tester:{SECRET}:{account.pw_uid}:{account.pw_gid}::{work}:/bin/sh\n")
    (work / "users").chmod(0o600)
    settings = dict(DefaultAddress=HOST, Port=port, SocketBindTight="on", UseIPv6="off", User=account.pw_name,
                    Group=grp.getgrgid(account.pw_gid).gr_name, AuthUserFile=work / "users", AuthOrder="mod_auth_file.c", RequireValidShell="off",
                    PidFile=work / "pid", ScoreboardFile=work / "scoreboard", DelayEngine="off", WtmpLog="off",
                    SystemLog="none", Umask="022 022", AllowOverwrite="on")
    (work / "proftpd.conf").write_text("".join(f"{name} {value}\n" for name, value in settings.items()))
    return [program, "-n", "-q", "-c", work / "proftpd.conf"]


COMMANDS = dict(vsftpd=vsftpd_command, sshd=sshd_command, proftpd=proftpd_command)


def answers(server, port):
    while server.poll() is None:
        try:
            with socket.create_connection((HOST, port)) as connection:
                return bool(connection.recv(1)) and server.poll() is None
        except OSError:
            time.sleep(0.01)
    return False


def start_program(kind, servers, work, account, settings):
    program = work / kind  # the account may be unable to reach the build folder
    shutil.copy(Path(servers) / "usr/sbin" / kind, program)
    (work / "lib").mkdir()
    for library in Path(servers).glob("usr/lib/*/lib*.so.*"):
        shutil.copy(library, work / "lib")
    for key in ("host", "key") if kind == "sshd" else ():
        subprocess.run(["ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-f", work / key], check=True)
    others = dict(user=account.pw_uid, group=account.pw_gid, extra_groups=[]) if os.getuid() == 0 else {}
    # Nobody else gets the port while this socket has it. The server may use it too, since both allow that.
    with socket.socket() as reserved:
        reserved.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        reserved.bind((HOST, 0))
        port = reserved.getsockname()[1]
        command = COMMANDS[kind](program, work, port, account)
        with open(command[-1], "a") as configuration:
            configuration.writelines(line + "\n" for line in settings)
        for path in [work, *work.iterdir()]:
            os.chown(path, account.pw_uid, -1)
        server = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
                                  stderr=subprocess.DEVNULL, start_new_session=True,
                                  env={**os.environ, "LD_LIBRARY_PATH": str(work / "lib")}, **others)
        if not answers(server, port):
            sys.exit(f"{kind} did not start")
    return server, port


def main(kind, servers, *quirks):
    # Root's servers run as daemon, who cannot enter a test's private folders.
    account = pwd.getpwnam("daemon") if os.getuid() == 0 else pwd.getpwuid(os.getuid())
    work = Path(tempfile.mkdtemp(prefix="kavoro-server-", dir="/tmp"))
    served, server = work / "served", None
    try:
        served.mkdir()
        if kind == "pyftpdlib":
            port, user, place = start_pyftpdlib(served, quirks), "tester", "/"
        else:
            server, port = start_program(kind, servers, work, account, quirks)
            user = dict(sshd=account.pw_name, vsftpd="anonymous", proftpd="tester")[kind]
            place = served
        print(port, user, served, place, work / "key", flush=True)
        sys.stdin.read()
    finally:
        if server:
            os.killpg(server.pid, signal.SIGKILL)
            server.wait()
        shutil.rmtree(work, ignore_errors=True)


if __name__ == "__main__":
    main(*sys.argv[1:])
