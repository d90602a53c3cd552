"""News items, as rows of the CSV file that the server reads."""

from __future__ import annotations

import csv
import hashlib
import io
import json
import os
import sys
from typing import Any, Dict, Iterable, List

from helper_lib.eastern_time import iso_time
from helper_lib.files import replace_file

MAX_ITEMS = 2000
TRANSLATION_COLUMNS = (
    "title_he",
    "summary_he",
    "translation_language",
    "translation_provider",
    "translated_at_utc",
)
COLUMNS = (
    *("item_uid", "source_id", "source_name", "source_type", "provider", "source_handle"),
    *("origin_url", "feed_url", "feed_title", "entry_id", "entry_url"),
    *("title", "summary", "author", "categories"),
    *TRANSLATION_COLUMNS,
    *("published_at_utc", "ingested_at_utc"),
)

Item = Dict[str, str]


def make_item(key: str, **fields: str) -> Item:
    """`key` identifies the item within its source, from run to run."""
    uid = hashlib.sha256(f"{fields['source_id']}\n{key}".encode("utf-8", "replace")).hexdigest()
    return {**dict.fromkeys(COLUMNS, ""), **fields, "item_uid": uid[:24]}


def merge_items(known: Iterable[Item], found: Iterable[Item], now: float) -> List[Item]:
    """Newest first. A known item keeps its ingestion time, and its Hebrew while its text stays."""
    items = {item["item_uid"]: item for item in known}
    for item in found:
        old = items.get(item["item_uid"])
        merged = {**item, "ingested_at_utc": old["ingested_at_utc"] if old else iso_time(now)}
        if old and (old["title"], old["summary"]) == (item["title"], item["summary"]):
            merged.update({column: old[column] for column in TRANSLATION_COLUMNS})
        items[item["item_uid"]] = merged
    newest_first = sorted(
        items.values(),
        key=lambda item: item["published_at_utc"] or item["ingested_at_utc"],
        reverse=True,
    )
    return newest_first[:MAX_ITEMS]


def load_items(path: str) -> List[Item]:
    """For a damaged file, returns the rows before the damage."""
    items = []
    try:
        with open(path, encoding="utf-8-sig", errors="replace", newline="") as file:
            for row in csv.DictReader(file):
                if row.get("item_uid"):
                    items.append({column: row.get(column) or "" for column in COLUMNS})
    except FileNotFoundError:
        pass
    except csv.Error as problem:
        print(f"{path} is damaged after {len(items)} items: {problem}", file=sys.stderr)
    return items


def save_items(path: str, items: Iterable[Item]) -> None:
    text = io.StringIO()
    writer = csv.DictWriter(text, COLUMNS, lineterminator="\n")
    writer.writeheader()
    writer.writerows(items)
    _save(path, text.getvalue())


def save_json(path: str, value: Any) -> None:
    _save(path, json.dumps(value, indent=2, ensure_ascii=False) + "\n")


def _save(path: str, text: str) -> None:
    # A post may end within an emoji, and half of one can't be encoded.
    replace_file(os.path.abspath(path), text.encode("utf-8", "replace").decode())
