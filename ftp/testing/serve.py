#!/usr/bin/python3
"""serve.py <kind> <folder with the unpacked servers> [quirk]...

Runs a real server on the loopback address for a test or the benchmark, until its standard input ends. Prints one line:
port, user, the served folder, that folder's path on the site, and the private key. The kinds are vsftpd (anonymous),
pyftpdlib (password "secret") and sshd. Quirks make pyftpdlib misbehave.
"""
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


def quirky_handler(quirks):
    from pyftpdlib.handlers import DTPHandler, FTPHandler, PassiveDTP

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

        def on_connect(self):
            if Handler.absences:
                Handler.absences -= 1
                self.close()

        def answer_with(self, text):
            self.push_dtp_data(text.encode(), cmd="LIST")

        def ftp_LIST(self, path):
            if "dos" in quirks:
                return self.answer_with("01-31-24  03:04PM       <DIR>          docs\r\n"
                                        "01-31-24  12:04AM                    5 a b.txt\r\n")
            if "cut" in quirks:
                return self.answer_with(next(self.fs.format_list(path, sorted(self.fs.listdir(path)))).decode())
            if "hostile" in quirks:
                names = ["../up.txt", "/abs.txt", "a/../../in.txt", "..", "good.txt"]
                return self.answer_with("".join(f"-rw-r--r-- 1 u g 4 Jan  1  2020 {name}\r\n" for name in names))
            if "bottomless" in quirks:
                return self.answer_with("drwxr-xr-x 1 u g 4 Jan  1  2020 deeper\r\n")
            return super().ftp_LIST(path)

        def ftp_CWD(self, path):
            if "bottomless" in quirks:
                return self.respond("250 Fine.")
            if "no-root" in quirks and self.fs.fs2ftp(path) in ("/", "/home"):
                return self.respond("550 Not for you.")
            return super().ftp_CWD(path)

        def on_login(self, username):
            if "no-root" in quirks:
                self.fs.cwd = "/home/me"

        def ftp_RETR(self, file):
            if "short" in quirks or "hostile" in quirks:
                return self.answer_with("good")
            if "hang" in quirks:
                return self.respond("150 In a moment.")
            if "drop" in quirks:
                self.respond("150 Here it comes.")
                return self.ioloop.call_later(0.05, self.close)
            return super().ftp_RETR(file)

        def ftp_STOR(self, file, mode="w"):
            if "drop" in quirks:
                Path(file).write_bytes(b"half")
                Handler.absences = "away" in quirks
                self.respond("150 Send it.")
                return self.close()
            return super().ftp_STOR(file, mode)

        def ftp_RNTO(self, path):
            if "no-replace" in quirks and os.path.exists(path):
                return self.respond("550 It exists.")
            return super().ftp_RNTO(path)

        def respond(self, answer, **options):
            if "cut" in quirks and answer.startswith("226"):
                answer = "226-Options: -a -l\r\n226 Output truncated to 1 matches"
            super().respond(answer, **options)

        def ftp_MLST(self, path):
            return self.respond("500 What?") if "old" in quirks else super().ftp_MLST(path)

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


def start_pyftpdlib(served, quirks):
    warnings.simplefilter("ignore")
    from pyftpdlib.authorizers import DummyAuthorizer
    from pyftpdlib.servers import FTPServer

    logging.basicConfig(level=logging.CRITICAL)
    handler = quirky_handler(quirks)
    handler.authorizer = DummyAuthorizer()
    handler.authorizer.add_user("tester", "secret", str(served), perm="elradfmwMT")
    server = FTPServer((HOST, 0), handler)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.address[1]


def vsftpd_command(program, work, port, user):
    settings = dict(listen="YES", listen_address=HOST, listen_port=port, run_as_launching_user="YES", background="NO",
                    seccomp_sandbox="NO", anonymous_enable="YES", ftp_username=user, anon_root=work / "served",
                    anon_world_readable_only="NO", write_enable="YES", anon_upload_enable="YES", anon_umask="022",
                    anon_mkdir_write_enable="YES", anon_other_write_enable="YES")
    (work / "vsftpd.conf").write_text("".join(f"{name}={value}\n" for name, value in settings.items()))
    return [program, work / "vsftpd.conf"]


def sshd_command(program, work, port, _user):
    settings = dict(ListenAddress=f"{HOST}:{port}", HostKey=work / "host", AuthorizedKeysFile=work / "key.pub",
                    StrictModes="no", UsePAM="no", PidFile="none", Subsystem="sftp internal-sftp", LogLevel="ERROR")
    (work / "sshd.conf").write_text("".join(f"{name} {value}\n" for name, value in settings.items()))
    return [program, "-D", "-e", "-f", work / "sshd.conf"]


def answers(server, port):
    while server.poll() is None:
        try:
            with socket.create_connection((HOST, port)) as connection:
                return bool(connection.recv(1)) and server.poll() is None
        except OSError:
            time.sleep(0.01)
    return False


def start_program(kind, servers, work, account):
    program = work / kind  # the account may be unable to reach the build folder
    shutil.copy(Path(servers) / "usr/sbin" / kind, program)
    for key in ("host", "key") if kind == "sshd" else ():
        subprocess.run(["ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-f", work / key], check=True)
    others = dict(user=account.pw_uid, group=account.pw_gid, extra_groups=[]) if os.getuid() == 0 else {}
    for _ in range(10):  # somebody else may take the port first
        with socket.create_server((HOST, 0)) as probe:
            port = probe.getsockname()[1]
        command = (sshd_command if kind == "sshd" else vsftpd_command)(program, work, port, account.pw_name)
        for path in [work, *work.iterdir()]:
            os.chown(path, account.pw_uid, -1)
        server = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
                                  stderr=subprocess.DEVNULL, start_new_session=True, **others)
        if answers(server, port):
            return server, port
    sys.exit(f"{kind} did not start")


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
            server, port = start_program(kind, servers, work, account)
            user, place = account.pw_name if kind == "sshd" else "anonymous", served
        print(port, user, served, place, work / "key", flush=True)
        sys.stdin.read()
    finally:
        if server:
            os.killpg(server.pid, signal.SIGKILL)
            server.wait()
        shutil.rmtree(work, ignore_errors=True)


if __name__ == "__main__":
    main(*sys.argv[1:])
