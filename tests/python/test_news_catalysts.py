import sys
import unittest
from datetime import date
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import eastern_instant  # noqa: E402
from helper_lib.news_catalysts import read_bundle  # noqa: E402

NOW = eastern_instant(date(2026, 5, 12), 10 * 60)  # 14:00 UTC


def item(**fields):
    return {
        "title": "Results",
        "url": "https://example.com/results",
        "source": "Wire",
        "publishedAt": "2026-05-12T13:45:00Z",
        "catalystType": "earnings",
        "relevanceScore": 80,
        "directionalBias": "bullish",
        "summary": "They grew.",
        "whyItMatters": "More than expected.",
        **fields,
    }


def read(*items, limit=10, **fields):
    return read_bundle({"items": list(items), **fields}, limit, NOW)


class NewsCatalysts(unittest.TestCase):
    def test_tells_when_news_came_by_the_clock_of_the_market(self):
        for written, iso, eastern, minutes in (
            ("2026-05-12T13:45:00Z", "2026-05-12T13:45:00.000Z", "2026-05-12 09:45 ET", 15),
            ("2026-05-12T13:45", "2026-05-12T13:45:00.000Z", "2026-05-12 09:45 ET", 15),
            ("2026-05-11T22:00:00+02:00", "2026-05-11T20:00:00.000Z", "2026-05-11 16:00 ET", 1080),
            ("2026-05-12T15:00:00Z", "2026-05-12T15:00:00.000Z", "2026-05-12 11:00 ET", 0),
            ("2026-05-12", "2026-05-12", "2026-05-12", None),
            ("Tuesday", "Tuesday", "Tuesday", None),
            *((text, text, text, None) for text in ("0001-01-01T00:00:00Z", "2026-02-30T09:00Z")),
        ):
            with self.subTest(written):
                (found,) = read(item(publishedAt=written))["items"]
                times = (found["publishedAt"], found["publishedAtEt"], found["minutesAgo"])
                self.assertEqual(times, (iso, eastern, minutes))

    def test_shows_only_news_that_can_be_looked_up_each_once(self):
        other = item(url="https://example.com/deal", relevanceScore=900, directionalBias="up")
        bundle = read(
            item(url="javascript:alert(1)"),
            item(title=" "),
            "no item",
            item(),
            item(),
            other,
            item(title="Too many"),
            limit=2,
            primaryCatalystSummary=" Growth. ",
            riskFlags=["", "results tonight", 3],
        )
        first, second = bundle["items"]
        self.assertEqual({**first, **item()}, {**first, "publishedAt": "2026-05-12T13:45:00Z"})
        self.assertNotEqual(first["id"], second["id"])
        self.assertEqual((second["relevanceScore"], second["directionalBias"]), (100, "unclear"))
        self.assertEqual(bundle["primaryCatalystSummary"], "Growth.")
        self.assertEqual(bundle["riskFlags"], ["results tonight"])

    def test_reads_whatever_a_model_may_answer(self):
        (odd,) = read(item(title="Up \ud83d", relevanceScore=float("nan")))["items"]
        self.assertEqual((odd["title"], odd["relevanceScore"]), ("Up \ud83d", 0))
        nothing = {"items": [], "primaryCatalystSummary": "", "riskFlags": []}
        self.assertEqual(read_bundle({"items": None, "riskFlags": "none"}, 5, NOW), nothing)


if __name__ == "__main__":
    unittest.main()
