"""Converts the news that an agent tool found to the format that the app displays."""

from __future__ import annotations

import hashlib
from datetime import datetime, timezone
from typing import Any, Dict, List

from .agent_tools import object_schema
from .eastern_time import eastern_clock, iso_time

BIASES = ("bullish", "bearish", "mixed", "neutral", "unclear")
TEXTS = ("title", "url", "source", "publishedAt", "catalystType", "summary", "whyItMatters")

_TEXT = {"type": "string"}
SCHEMA = object_schema(
    {
        "items": {
            "type": "array",
            "items": object_schema(
                {
                    **{name: _TEXT for name in TEXTS},
                    "relevanceScore": {"type": "number"},
                    "directionalBias": {"type": "string", "enum": list(BIASES)},
                }
            ),
        },
        "primaryCatalystSummary": _TEXT,
        "riskFlags": {"type": "array", "items": _TEXT},
    }
)


def read_bundle(answer: Dict[str, Any], max_items: int, now: float) -> Dict[str, Any]:
    """Drops items without a headline or URL, since nobody could verify them."""
    items: Dict[str, Dict[str, Any]] = {}
    for found in _list(answer.get("items")):
        if isinstance(found, dict):
            item = _read_item(found, now)
            if item["title"] and item["url"]:
                items.setdefault(item["id"], item)
    return {
        "items": list(items.values())[:max_items],
        "primaryCatalystSummary": _text(answer.get("primaryCatalystSummary")),
        "riskFlags": [flag for flag in map(_text, _list(answer.get("riskFlags"))) if flag],
    }


def _read_item(found: Dict[str, Any], now: float) -> Dict[str, Any]:
    texts = {name: _text(found.get(name)) for name in TEXTS}
    # The page links to it, and any other URL scheme could run code there.
    if not texts["url"].lower().startswith(("https://", "http://")):
        texts["url"] = ""
    score, bias = found.get("relevanceScore"), found.get("directionalBias")
    # A model may emit a lone surrogate, which UTF-8 can't encode.
    identity = f"{texts['url']} {texts['title']}".encode("utf-8", "replace")
    return {
        "id": hashlib.sha1(identity).hexdigest()[:12],
        **texts,
        **_describe_time(texts["publishedAt"], now),
        "relevanceScore": max(0, min(score, 100)) if isinstance(score, (int, float)) else 0,
        "directionalBias": bias if bias in BIASES else "unclear",
    }


def _describe_time(text: str, now: float) -> Dict[str, Any]:
    """A time without a zone is UTC. A date alone, or anything else, stays as it was written."""
    as_written = {"publishedAt": text, "publishedAtEt": text, "minutesAgo": None}
    if "T" not in text:
        return as_written
    try:
        moment = datetime.fromisoformat(text.replace("Z", "+00:00"))
        instant = (moment if moment.tzinfo else moment.replace(tzinfo=timezone.utc)).timestamp()
        return {
            "publishedAt": iso_time(instant),
            "publishedAtEt": f"{eastern_clock(instant):%Y-%m-%d %H:%M} ET",
            "minutesAgo": max(0, int((now - instant) // 60)),
        }
    # OverflowError comes from the year 1, which some models use for "unknown".
    except (ValueError, OverflowError):
        return as_written


def _text(value: Any) -> str:
    return value.strip() if isinstance(value, str) else ""


def _list(value: Any) -> List[Any]:
    return value if isinstance(value, list) else []
