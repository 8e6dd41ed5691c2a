"""A model service that uses TLS, like the real ones.

    relay = TlsRelay(self)
    self.launch_prefix = relay.launch_prefix()  # Before the application starts.
"""

import contextlib
import http.server
import ssl
import subprocess
import threading
import time


class TlsRelay:
    """Answers every request. Closes a connection after `pause` seconds without requests, with TLS's closing message."""

    name = "relay.test"

    def __init__(self, test, address="127.0.0.1", pause=0.05):
        self.certificate, self.foreign = (
            self.make_certificate(test.write(f"tls/{whose}.pem", ""), address) for whose in ("own", "foreign"))
        self.hosts = test.write("tls/hosts", "")
        self.closings = closings = threading.Semaphore(0)
        self.tunnels = tunnels = []  # The targets of CONNECT requests, all of which were refused.

        class Handler(http.server.BaseHTTPRequestHandler):
            protocol_version = "HTTP/1.1"

            def do_POST(self):
                self.rfile.read(int(self.headers["content-length"]))
                self.send_response_only(200)
                self.send_header("content-length", "2")
                self.end_headers()
                self.wfile.write(b"{}")
                self.connection.settimeout(pause)

            def do_CONNECT(self):
                tunnels.append(self.path)
                self.send_response_only(403)
                self.end_headers()

            def finish(self):
                super().finish()
                self.connection.settimeout(None)
                try:
                    # Send TLS's closing message, but don't wait for the client's answer, which may take long.
                    self.connection.setblocking(False)
                    self.connection.unwrap()
                except OSError:
                    pass
                closings.release()

            def log_message(self, *_):
                pass

        self.server = http.server.ThreadingHTTPServer((address, 0), Handler)
        self.server.daemon_threads = True
        self.context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        self.context.load_cert_chain(self.certificate)
        self.server.socket = self.context.wrap_socket(self.server.socket, server_side=True)
        threading.Thread(target=self.server.serve_forever, daemon=True).start()
        test.addCleanup(self.server.server_close)
        test.addCleanup(self.server.shutdown)
        self.origin = f"https://{address}:{self.server.server_port}"

    def make_certificate(self, file, address):
        subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
                        "-subj", f"/CN={file.stem}", "-addext", f"subjectAltName=IP:{address},DNS:{self.name}", "-days", "2",
                        "-keyout", file, "-out", file], check=True, capture_output=True)
        return file

    @contextlib.contextmanager
    def behind_login_page(self):
        """In this context, the server has an untrusted certificate, like the login page of a public network."""
        self.context.load_cert_chain(self.foreign)
        yield
        self.context.load_cert_chain(self.certificate)

    def expire_certificate(self):
        """Replaces the certificate by an expired one."""
        expired = self.foreign.with_name("expired.pem")
        subprocess.run(["openssl", "x509", "-in", self.foreign, "-clrext", "-days", "0", "-CA", self.certificate,
                        "-CAkey", self.certificate, "-CAcreateserial", "-out", expired], check=True, capture_output=True)
        time.sleep(1)  # Wait, because the certificate is still valid for the second in which it was made.
        self.context.load_cert_chain(expired, self.foreign)

    def launch_prefix(self):
        """Returns a command that starts a program in an environment where only this certificate is trusted and only this
        name is known."""
        script = 'mount --bind "$0" /etc/ssl/certs/ca-certificates.crt && mount --bind "$1" /etc/hosts && shift && exec "$@"'
        return "unshare", "--map-root-user", "--mount", "sh", "-c", script, self.certificate, self.hosts

    def resolve_to(self, *addresses):
        """Makes the service's name resolve to these addresses."""
        self.hosts.write_text("".join(f"{address} {self.name}\n" for address in addresses))
