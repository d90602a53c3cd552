import json
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

APP = Path(__file__).resolve().parents[2] / "app"
SCRIPT = APP / "simulation_broker_store.py"

# Dies when the new document is written but not yet in its place.
KILLED_SAVE = f"""
import os, runpy, sys
os.replace = lambda *paths: os.kill(os.getpid(), 9)
sys.argv = sys.argv[1:]
sys.path.insert(0, {str(APP)!r})
runpy.run_path({str(SCRIPT)!r}, run_name="__main__")
"""


class SimulationBrokerStoreTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.root = Path(folder.name) / "new" / "store"

    def run_script(self, command, text="", start=(str(SCRIPT),)):
        arguments = [sys.executable, "-u", *start, "--root", str(self.root), *command]
        return subprocess.run(arguments, input=text.encode(), capture_output=True, check=False)

    def load(self):
        return json.loads(self.run_script(["load-state"]).stdout)

    def save(self, text):
        return json.loads(self.run_script(["save-state", "--input", "-"], text).stdout)

    def test_gives_back_what_was_saved_last(self):
        self.assertEqual(self.load(), {"success": True, "state": None})
        large = {"orders": list(range(500000))}
        for state in ({"cash": 100000}, large, {"cash": 0.1, "note": "שלום € \u2028"}):
            self.assertEqual(self.save(json.dumps(state, ensure_ascii=False)), {"success": True})
            self.assertEqual(self.load(), {"success": True, "state": state})

    def test_a_save_that_was_cut_off_leaves_the_old_account(self):
        self.save('{"cash": 1}')
        for part in ("", '{"cash": 2, "orders": [{"orderId"', "[]"):
            self.assertFalse(self.save(part)["success"], part)
        command = ["save-state", "--input", "-"]
        killed = self.run_script(command, '{"cash": 3}', ("-c", KILLED_SAVE, str(SCRIPT)))
        self.assertEqual((killed.returncode, killed.stderr), (-9, b""))
        self.assertEqual(self.load()["state"], {"cash": 1})
        self.assertTrue(self.save('{"cash": 4}')["success"])
        self.assertEqual(self.load()["state"], {"cash": 4})

    def test_a_damaged_account_is_an_error_until_it_is_replaced(self):
        self.save('{"cash": 1}')
        (file,) = self.root.iterdir()
        for content in (b"", b'{"cash": ', b"\xff", b"[]"):
            file.write_bytes(content)
            answer = self.load()
            self.assertFalse(answer["success"], content)
            self.assertIn("is damaged", answer["error"])
        self.save('{"cash": 2}')
        self.assertEqual(self.load()["state"], {"cash": 2})


if __name__ == "__main__":
    unittest.main()
