import sys
import unittest
from datetime import date, datetime, timedelta, timezone
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import eastern_date, eastern_instant, iso_time  # noqa: E402
from helper_lib.trading_calendar import (  # noqa: E402
    days_between,
    is_trading_day,
    regular_close,
    session,
)

try:
    from zoneinfo import ZoneInfo

    NEW_YORK = ZoneInfo("America/New_York")
except Exception:  # no time-zone tables on this machine
    NEW_YORK = None


class EasternTime(unittest.TestCase):
    @unittest.skipUnless(NEW_YORK, "needs the system's time-zone tables")
    def test_agrees_with_the_time_zone_tables(self):
        for day in days_between(date(1980, 1, 1), date(2037, 12, 31)):
            # 4:00 lies behind any change of the clocks, 0:00 before it.
            for hour in (0, 4, 20):
                there = datetime(day.year, day.month, day.day, hour, tzinfo=NEW_YORK)
                self.assertEqual(eastern_instant(day, hour * 60), there.timestamp(), there)
                self.assertEqual(eastern_date(there.timestamp()), day)

    def test_changes_the_clocks_at_two(self):
        spring = datetime(2026, 3, 8, 7, tzinfo=timezone.utc).timestamp()
        self.assertEqual(eastern_instant(date(2026, 3, 8), 3 * 60), spring)
        self.assertEqual(eastern_instant(date(2026, 3, 8), 60), spring - 3600)
        self.assertEqual(iso_time(spring + 0.25), "2026-03-08T07:00:00.250Z")


class TradingDays(unittest.TestCase):
    def test_known_holidays(self):
        closed = (
            "2021-12-24 2022-06-20 2024-01-01 2024-01-15 2024-02-19 2024-03-29 2024-05-27"
            " 2024-06-19 2024-07-04 2024-09-02 2024-11-28 2024-12-25 2026-07-03 2026-04-03"
        )
        # New Year's Day on a Saturday closes no day; Juneteenth is kept from 2022 on.
        opened = "2021-12-31 2021-06-18 2024-07-05 2024-11-29 2026-12-24"
        for text in closed.split():
            self.assertFalse(is_trading_day(date.fromisoformat(text)), text)
        for text in opened.split():
            self.assertTrue(is_trading_day(date.fromisoformat(text)), text)
        for text in ("2024-07-03", "2024-11-29", "2024-12-24"):
            self.assertEqual(regular_close(date.fromisoformat(text)), 13 * 60, text)

    def test_a_pair_that_never_rests_has_the_whole_day(self):
        start, end = session(date(2026, 11, 1), False, True)
        self.assertEqual(timedelta(seconds=end - start), timedelta(hours=25))


if __name__ == "__main__":
    unittest.main()
