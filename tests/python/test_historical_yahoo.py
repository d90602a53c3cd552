import sys
import unittest
from datetime import date, datetime
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.bar_cache import BarCache  # noqa: E402
from helper_lib.bar_history import BarHistory  # noqa: E402
from helper_lib.bar_sources import SourceError, UnsupportedSymbol, Wanted, yahoo  # noqa: E402
from helper_lib.bars import read_bars  # noqa: E402

TUESDAY = date(2026, 12, 15)


def at(text):
    return int(datetime.fromisoformat(text).timestamp())


def chart(*rows):
    names = ("open", "high", "low", "close", "volume")
    columns = {name: [row[place + 1] for row in rows] for place, name in enumerate(names)}
    times = [at(row[0]) for row in rows]
    return {"chart": {"result": [{"timestamp": times, "indicators": {"quote": [columns]}}]}}


class YahooBars(unittest.TestCase):
    def read(self, answer, seconds, symbol="AAPL", around_the_clock=False, extended=False):
        wanted = Wanted(symbol, seconds, extended, around_the_clock)
        now = at("2026-12-15T15:47:12-05:00")
        with mock.patch.object(yahoo, "ask", return_value=answer) as ask:
            source, cache = yahoo.YahooSource(None), BarCache("")
            history = BarHistory(source, cache, wanted, TUESDAY, TUESDAY, now=now)
            self.query = ask.call_args[0][2]
        self.assertIsNone(history.failure)
        return read_bars(history.days.get(TUESDAY, b""))

    def test_open_candle_gaps_and_long_prices(self):
        answer = chart(
            ("2026-12-15T14:30:00-05:00", 187.14999389648438, 188, 187, 187.5, 100),
            ("2026-12-15T15:30:00-05:00", None, None, None, None, None),
            ("2026-12-15T15:47:12-05:00", 188, 189, 186, 187, 7),
        )
        bars = self.read(answer, 3600)
        starts = [at("2026-12-15T14:30:00-05:00"), at("2026-12-15T15:30:00-05:00")]
        self.assertEqual([bar.start for bar in bars], starts)
        self.assertEqual(bars[0].open, 187.15)

    def test_a_day_that_comes_twice_counts_once(self):
        answer = chart(
            ("2026-12-15T09:30:00-05:00", 10, 12, 9, 11, 500),
            ("2026-12-15T15:47:12-05:00", 10, 13, 10, 12, 520),
        )
        self.assertEqual(
            self.read(answer, 86400), [(at("2026-12-15T09:30:00-05:00"), 10, 13, 9, 12, 520)]
        )

    def test_days_of_a_pair_count_by_utc(self):
        answer = chart(("2026-12-15T00:00:00+00:00", 1, 2, 1, 2, 5))
        (bar,) = self.read(answer, 86400, "BTC-USD", around_the_clock=True)
        self.assertEqual(bar.start, at("2026-12-15T00:00:00-05:00"))
        self.assertEqual(self.query["period1"], at("2026-12-15T00:00:00+00:00"))

    def test_a_lost_day_of_a_pair_is_rebuilt_by_utc(self):
        hours = chart(
            ("2026-12-13T23:00:00+00:00", 1, 1, 1, 1, 1),
            ("2026-12-14T00:00:00+00:00", 2, 3, 2, 3, 5),
            ("2026-12-14T23:00:00+00:00", 3, 9, 3, 8, 5),
            ("2026-12-15T00:00:00+00:00", 99, 99, 99, 99, 1),
        )
        days = chart(("2026-12-14T00:00:00+00:00", None, None, None, None, 9))
        monday = date(2026, 12, 14)
        with mock.patch.object(
            yahoo, "ask", side_effect=lambda *args: days if args[2]["interval"] == "1d" else hours
        ):
            history = BarHistory(
                yahoo.YahooSource(None),
                BarCache(""),
                Wanted("BTC-USD", 86400, False, True),
                monday,
                monday,
                now=at("2026-12-15T12:00:00-05:00"),
            )
        (bar,) = read_bars(history.days[monday])
        self.assertEqual(bar, (at("2026-12-14T00:00:00-05:00"), 2, 9, 2, 8, 10))

    def test_refuses_a_listing_whose_days_are_not_those_of_new_york(self):
        answer = chart(("2026-12-15T09:00:00+09:00", 1, 2, 1, 2, 5))
        answer["chart"]["result"][0]["meta"] = {"exchangeTimezoneName": "Asia/Tokyo"}
        with self.assertRaisesRegex(UnsupportedSymbol, "7203.T trades outside New York's hours"):
            self.read(answer, 86400, "7203.T")
        answer["chart"]["result"][0]["meta"] = {"exchangeTimezoneName": "UTC"}
        self.assertEqual(len(self.read(answer, 86400, "BTC-USD", around_the_clock=True)), 1)

    def test_a_day_without_bars_in_toronto_is_a_holiday(self):
        answer = chart(("2026-05-15T09:30:00-04:00", 1, 2, 1, 2, 5))
        answer["chart"]["result"][0]["meta"] = {"exchangeTimezoneName": "America/Toronto"}
        with mock.patch.object(yahoo, "ask", return_value=answer):
            history = BarHistory(
                yahoo.YahooSource(None),
                BarCache(""),
                Wanted("SHOP.TO", 86400, False, False),
                date(2026, 5, 15),
                date(2026, 5, 18),
                now=at("2026-05-19T12:00:00-04:00"),
            )
        self.assertEqual((len(history.days), history.lost), (1, []))

    def test_before_the_first_day_there_is_nothing(self):
        source = yahoo.YahooSource(None)
        wanted = Wanted("AAPL", 86400, False, False)
        for text, fails in (("Data doesn't exist for startDate = 1", False), ("Busy", True)):
            answer = {"chart": {"result": None, "error": {"code": "x", "description": text}}}
            with mock.patch.object(yahoo, "ask", return_value=answer):
                if fails:
                    with self.assertRaisesRegex(SourceError, text):
                        source.fetch(wanted, TUESDAY, TUESDAY)
                else:
                    self.assertEqual(source.fetch(wanted, TUESDAY, TUESDAY), [])


if __name__ == "__main__":
    unittest.main()
