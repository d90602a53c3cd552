import sys
import tempfile
import unittest
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import iso_time  # noqa: E402
from helper_lib.strategy_lab import replay  # noqa: E402
from helper_lib.strategy_lab.reply import LabError  # noqa: E402
from helper_lib.strategy_lab.schedule import Schedule  # noqa: E402
from helper_lib.strategy_lab.strategy import Strategy  # noqa: E402


class Replay(unittest.TestCase):
    def test_stops_early_when_the_time_limit_is_out_of_reach(self):
        code = "calls = 0\ndef evaluate(bars, position, params):\n  global calls\n  calls += 1"
        with tempfile.TemporaryDirectory() as folder:
            path = Path(folder, "strategy.py")
            path.write_text(code)
            schedule = Schedule("SOXL", "1 min", {})
            strategy = Strategy(str(path), {}, schedule)
        price = {"open": 1, "high": 1, "low": 1, "close": 1, "volume": 1}
        bars = [{"date": iso_time(60 * minute), **price} for minute in range(20_000)]
        clock = mock.Mock(monotonic=iter(range(0, 10_000, 60)).__next__)
        with mock.patch.object(replay, "time", clock), self.assertRaises(LabError) as failure:
            # A minute for each 1000 bars.
            replay.replay(strategy, schedule, bars, {})
        self.assertIn("would take 20 minutes", str(failure.exception))
        self.assertLess(strategy._module.__dict__["calls"], 7_000)


if __name__ == "__main__":
    unittest.main()
