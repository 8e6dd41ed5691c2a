import http.server
import threading
import unittest

from korvel import KorvelTest, Refused


class Files(http.server.BaseHTTPRequestHandler):
    answers = {"/invoice": (200, b"%PDF-1.7 ..."), "/page": (200, b"<html>"), "/gone": (404, b"")}
    moved = {"/moved": "/invoice", "/away": "http://example.com/invoice"}

    def do_GET(self):
        if self.path in self.moved:
            self.send_response(302)
            self.send_header("location", self.moved[self.path])
            self.end_headers()
            return
        status, body = self.answers[self.path]
        self.send_response(status)
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *_):
        pass


class Invoice(KorvelTest):
    def test_saves_a_downloaded_invoice_and_nothing_else(self):
        server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Files)
        self.addCleanup(server.server_close)
        self.addCleanup(server.shutdown)
        threading.Thread(target=server.serve_forever, daemon=True).start()
        address = f"http://127.0.0.1:{server.server_port}"
        self.environment["KORVEL_ROUTE_STATE_DEV"] = "1"
        target = self.home / "invoice.pdf"

        def download(url):
            self.korvel.call("download_invoice_pdf", url=url, destination=str(target))

        for url, failure in [
            (address + "/page", "^下载发票失败:返回的文件不是 PDF$"),
            (address + "/gone", r"^下载发票失败\(HTTP 404\)$"),
            ("http://example.com/invoice", "^发票地址无效$"),
            (address + "/away", "^发票地址无效$"),
            ("file:///etc/passwd", "^发票地址无效$"),
            ("http://127.0.0.1:1/invoice", "^下载发票失败:."),
        ]:
            with self.subTest(url), self.assertRaisesRegex(Refused, failure):
                download(url)
        self.assertFalse(target.exists())
        download(address + "/moved")
        self.assertEqual(target.read_bytes(), b"%PDF-1.7 ...")


if __name__ == "__main__":
    unittest.main()
