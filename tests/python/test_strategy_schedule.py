import json
import sys
import unittest
from datetime import date
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import eastern_instant, iso_time  # noqa: E402
from helper_lib.strategy_lab.schedule import Schedule  # noqa: E402

MONDAY, HALF_DAY = date(2026, 11, 30), date(2026, 11, 27)


class Hours(unittest.TestCase):
    def test_decides_on_the_bars_for_which_the_runner_looks(self):
        """`clock.test.ts` reads the same table."""
        table = Path(__file__).resolve().parents[1] / "strategy-hours.json"
        for symbol, hours, end, is_open in json.loads(table.read_text("utf-8")):
            session_start, session_end = hours.split("-")
            params = {"session_start": session_start, "session_end": session_end}
            day, hour, minute = date.fromisoformat(end[:10]), int(end[11:13]), int(end[14:])
            bar = {"date": iso_time(eastern_instant(day, hour * 60 + minute) - 60)}
            with self.subTest(symbol=symbol, hours=hours, end=end):
                self.assertEqual(Schedule(symbol, "1 min", params).decides_on(bar), is_open)


class SessionEnd(unittest.TestCase):
    def test_tells_the_last_decision_that_leaves_time_for_an_exit(self):
        """In each case the bar of the first time is too early, and that of the second is the one."""
        cases = [
            ("SOXL", "1 min", MONDAY, None, "15:53", "15:54", "16:00"),
            ("SOXL", "5 mins", MONDAY, None, "15:45", "15:50", "16:00"),
            ("SOXL", "15 mins", MONDAY, None, "15:15", "15:30", "16:00"),
            ("SOXL", "1 hour", MONDAY, None, "13:30", "14:30", "16:00"),
            ("SOXL", "1 min", HALF_DAY, None, "12:53", "12:54", "13:00"),
            ("SOXL", "1 hour", HALF_DAY, None, "10:30", "11:30", "13:00"),
            ("SOXL", "15 mins", HALF_DAY, ("08:00", "16:00"), "12:15", "12:30", "13:00"),
            ("SOXL", "15 mins", HALF_DAY, ("9:30", "11:00"), "10:15", "10:30", "11:00"),
            ("SOXL", "15 mins", HALF_DAY, ("04:00", "20:00"), "19:15", "19:30", "20:00"),
            ("BTC-USD", "15 mins", HALF_DAY, ("20:00", "04:00"), "03:15", "03:30", "04:00"),
            ("BTC-USD", "15 mins", HALF_DAY, ("12:00", "00:00"), "23:15", "23:30", "00:00"),
        ]
        for symbol, bar_size, day, hours, too_early, last, session_end in cases:
            params = dict(zip(("session_start", "session_end"), hours or ()))
            schedule = Schedule(symbol, bar_size, params)
            for time, near_close in ((too_early, False), (last, True)):
                hour, minute = map(int, time.split(":"))
                bar = {"date": iso_time(eastern_instant(day, hour * 60 + minute))}
                with self.subTest(bar_size=bar_size, day=day, hours=hours, time=time):
                    told = {"session_end": session_end, "near_close": near_close}
                    self.assertEqual(schedule.params_at(bar), told)

    def test_daily_bars_have_no_hours(self):
        schedule = Schedule("SOXL", "1 day", {"session_end": "16:00"})
        bar = {"date": iso_time(eastern_instant(HALF_DAY, 570))}
        self.assertEqual(schedule.params_at(bar), {"near_close": False})


if __name__ == "__main__":
    unittest.main()
