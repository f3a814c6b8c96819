"""Serves the folder `site` over HTTPS on the loopback address, with a proxy beside it, and writes both ports to `ports`.

Every request is noted in `log`. While a file `hang` exists, nothing is answered. The proxy wants the login me:secret.
"""
import base64
import functools
import http.server
import os
import select
import socket
import ssl
import threading
import time


def note(line):
    with open("log", "a") as log:
        print(line, file=log)


class Site(http.server.SimpleHTTPRequestHandler):
    def do_GET(self):
        note(self.path)
        while os.path.exists("hang"):
            time.sleep(0.05)
        super().do_GET()

    def log_message(self, *_):
        pass


class Proxy(Site):
    def do_CONNECT(self):
        if self.headers["Proxy-Authorization"] != "Basic " + base64.b64encode(b"me:secret").decode():
            return self.send_error(407)
        note("CONNECT")
        with socket.create_connection(("127.0.0.1", site.server_port)) as far:
            self.send_response(200)
            self.end_headers()
            other = {far: self.connection, self.connection: far}
            while True:
                ready = select.select(list(other), [], [])[0][0]
                if not (data := ready.recv(1 << 16)):
                    return
                other[ready].sendall(data)


site = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Site, directory="site"))
proxy = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Proxy)
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain("certificate.pem", "tls.key")
site.socket = tls.wrap_socket(site.socket, server_side=True, do_handshake_on_connect=False)
threading.Thread(target=proxy.serve_forever, daemon=True).start()
with open("ports.new", "w") as ports:
    print(site.server_port, proxy.server_port, file=ports)
os.rename("ports.new", "ports")
site.serve_forever()
