import sys
import threading
import unittest
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.bar_sources import SourceError, web  # noqa: E402


class Service(BaseHTTPRequestHandler):
    def do_GET(self):
        self.server.keys.append(self.headers["Key"])
        if self.path.startswith("/hang"):
            self.server.done.wait(10)
        elif self.path.startswith("/moved"):
            self.send_response(302)
            self.send_header("Location", "/elsewhere")
            self.end_headers()
        elif self.path.startswith("/cut"):
            self.send_response(200)
            self.send_header("Content-Length", "100")
            self.end_headers()
            self.wfile.write(b'{"a":')
        else:
            self.send_response(200)
            self.end_headers()
            self.wfile.write(b'{"here": true}')

    def log_message(self, *_):
        pass


class AskingAService(unittest.TestCase):
    def setUp(self):
        self.server = ThreadingHTTPServer(("127.0.0.1", 0), Service)
        self.server.keys, self.server.done = [], threading.Event()
        thread = threading.Thread(target=self.server.serve_forever)
        thread.start()
        self.addCleanup(thread.join)
        self.addCleanup(self.server.server_close)
        self.addCleanup(self.server.shutdown)
        self.addCleanup(self.server.done.set)

    def ask(self, path):
        address = f"http://127.0.0.1:{self.server.server_port}{path}"
        return web.ask("It", address, {}, {"Key": "secret"}, lambda answer: None)

    def test_gives_up_on_one_that_hangs_or_breaks_off(self):
        with mock.patch.object(web, "TIMEOUT_SECONDS", 0.2):
            with self.assertRaisesRegex(SourceError, "It did not answer within 0.2 seconds."):
                self.ask("/hang")
        with self.assertRaisesRegex(SourceError, "It can't be reached: IncompleteRead"):
            self.ask("/cut")

    def test_keys_stay_with_the_service(self):
        self.assertEqual(self.ask("/moved"), {"here": True})
        self.assertEqual(self.server.keys, ["secret", None])


if __name__ == "__main__":
    unittest.main()
