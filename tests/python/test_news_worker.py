import json
import os
import socket
import sys
import tempfile
import unittest
from pathlib import Path
from unittest import mock

APP = Path(__file__).resolve().parents[2] / "app"
sys.path[:0] = [str(APP), str(APP / "realtime_news")]

from helper_lib.agent_tools import AgentError  # noqa: E402
from news_worker.brief import update_brief  # noqa: E402
from news_worker.feeds import Feed, list_feeds, parse_feed, read_feeds  # noqa: E402
from news_worker.items import load_items, make_item, merge_items, save_items  # noqa: E402
from news_worker.texts import plain_text, utc_time, web_url  # noqa: E402

FEED = Feed("wire", "https://wire.test/feed")


def item(key, **fields):
    return make_item(key, **{"source_id": "wire", "title": key, **fields})


class TextsTest(unittest.TestCase):
    def test_times(self):
        for text in (
            "Tue, 04 Mar 2025 18:00:00 GMT",
            " Tue, 04 Mar 2025 13:00:00 EST ",
            "2025-03-04T18:00:00.12Z",
            "2025-03-04T20:00:00+0200",
            "2025-03-04 18:00:00",
        ):
            self.assertEqual(utc_time(text), "2025-03-04T18:00:00.000Z", text)
        for text in ("", "yesterday", "2025-02-30T00:00:00Z", "9999-01-01T00:00:00Z"):
            self.assertEqual(utc_time(text), "", text)

    def test_plain_text(self):
        for markup, text in (
            ("<p>Up <b>5</b>%</p><p>S&amp;P\x00</p><script>alert(1)</script>", "Up 5% S&P"),
            ("&lt;img src=x onerror=alert(1)&gt;Twice &amp;amp; more", "Twice & more"),
            ("P/E < 10 and yield > 4%", "P/E < 10 and yield > 4%"),
            ("x" * 50, "x" * 29 + "…"),
        ):
            self.assertEqual(plain_text(markup, 30), text)

    def test_links(self):
        self.assertEqual(web_url(" /a ", FEED.url), "https://wire.test/a")
        for link in ("javascript:alert(1)", "file:///etc/passwd", "http://[", ""):
            self.assertEqual(web_url(link, FEED.url), "", link)


class FeedsTest(unittest.TestCase):
    def test_atom_entries_that_share_an_id_stay_apart(self):
        entry = '<entry><id>1</id><title>Café</title><link rel="self" href="/x"/><link href="/{}"/></entry>'
        body = (
            '<?xml version="1.0" encoding="ISO-8859-1"?><feed xmlns="http://www.w3.org/2005/Atom">'
            f"{entry.format('a')}{entry.format('b')}<entry><id>untitled</id></entry></feed>"
        )
        first, second = parse_feed(body.encode("latin-1"), FEED)
        self.assertNotEqual(first["item_uid"], second["item_uid"])
        self.assertEqual((first["title"], first["entry_url"]), ("Café", "https://wire.test/a"))

    def test_refuses_entities(self):
        body = b'<!DOCTYPE rss [<!ENTITY a "aaaa">]><rss><channel><title>&a;</title></channel></rss>'
        self.assertRaisesRegex(ValueError, "entities", parse_feed, body, FEED)

    def test_gives_up_on_a_feed_that_hangs(self):
        with socket.create_server(("127.0.0.1", 0)) as silent:
            feed = Feed("slow", f"http://127.0.0.1:{silent.getsockname()[1]}", "Slow")
            items, failures = read_feeds([feed], 0.2)
        self.assertEqual((items, [line[:5] for line in failures]), ([], ["Slow:"]))

    def test_the_shipped_feeds_have_ids_of_their_own(self):
        config = json.loads((APP / "realtime_news" / "feeds.json").read_text())
        with mock.patch.dict(os.environ, REALTIME_NEWS_FEED_URLS=""):
            ids = [feed.id for feed in list_feeds(config)]
        self.assertEqual(len(set(ids)), len(config["feeds"]))


class ItemsTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = Path(folder.name)

    def test_an_edited_item_keeps_its_place_but_loses_its_hebrew(self):
        known = merge_items([], [item('"a", b', title_he="א"), item("c", title_he="ג")], 1)
        save_items(str(self.folder / "items.csv"), known)
        found = [item('"a", b'), item("c", title="edited")]
        merged = merge_items(load_items(str(self.folder / "items.csv")), found, 2)
        self.assertEqual(merged, [known[0], {**known[1], "title": "edited", "title_he": ""}])

    def test_the_newest_2000_stay(self):
        found = [item(str(year), published_at_utc=f"{year:04}-01-01") for year in range(1, 2006)]
        merged = merge_items([], found, 1)
        self.assertEqual((len(merged), merged[0]["title"], merged[-1]["title"]), (2000, "2005", "6"))

    def test_an_agent_that_hangs_is_stopped(self):
        tool = self.folder / "codex"
        tool.write_text("#!/bin/sh\nexec sleep 600\n")
        tool.chmod(0o755)
        settings = {
            "providers": ["codex"],
            "timeout_seconds": 1,
            "output_json": str(self.folder / "brief.json"),
        }
        with mock.patch.dict(os.environ, QELT_CODEX_CLI=str(tool)):
            self.assertRaisesRegex(AgentError, "no answer", update_brief, [item("a")], settings)
