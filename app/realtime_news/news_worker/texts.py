"""Converts untrusted feed content to plain text, web links and UTC times."""

from __future__ import annotations

import html
import re
import time
from datetime import datetime, timezone
from email.utils import parsedate_to_datetime
from urllib.parse import urljoin

from helper_lib.eastern_time import DAY_SECONDS, iso_time

MAX_TITLE_LENGTH = 300
MAX_SUMMARY_LENGTH = 500
MAX_NAME_LENGTH = 100
MAX_URL_LENGTH = 2000
# Bounds the work of the patterns below; only the beginning is kept anyway.
MAX_MARKUP_LENGTH = 20_000

_HIDDEN = re.compile(r"<(script|style)\b.*?(</\1\s*>|$)|<!--.*?(-->|$)", re.I | re.S)
_INLINE_TAG = re.compile(r"</?(a|b|i|u|em|strong|span)\b[^<>]*>", re.I)
_TAG = re.compile(r"</?[a-z][^<>]*>", re.I)
_BLANKS = re.compile(r"[\s\x00-\x1f\x7f]+")


def one_line(text: str, max_length: int) -> str:
    line = _BLANKS.sub(" ", text).strip()
    return line if len(line) <= max_length else f"{line[:max_length - 1].rstrip()}…"


def plain_text(markup: str, max_length: int) -> str:
    text = markup[:MAX_MARKUP_LENGTH]
    # Twice, since some feeds escape their HTML twice.
    for _ in range(2):
        text = html.unescape(_TAG.sub(" ", _INLINE_TAG.sub("", _HIDDEN.sub(" ", text))))
    return one_line(text, max_length)


def web_url(link: str, base: str = "") -> str:
    """Empty for anything but an http or https address."""
    try:
        url = urljoin(base, link.strip()) if link.strip() else ""
    except ValueError:
        return ""
    return url if len(url) <= MAX_URL_LENGTH and re.fullmatch(r"https?://\S+", url) else ""


def utc_time(text: str) -> str:
    """Reads ISO 8601 and RFC 822; without a zone it is UTC. Empty when it can't be a real time."""
    text = text.strip()
    try:
        if re.match(r"\d{4}-", text):
            # Python 3.9 reads neither "Z" nor "+0200", nor fractions of any length.
            text = re.sub(r"\.\d+", "", text).replace("Z", "+00:00")
            moment = datetime.fromisoformat(re.sub(r" ?([+-]\d\d)(\d\d)$", r"\1:\2", text))
        else:
            moment = parsedate_to_datetime(text)
        instant = moment.replace(tzinfo=moment.tzinfo or timezone.utc).timestamp()
    except (ValueError, TypeError, IndexError, OverflowError):
        return ""
    # An item from the future would lead the tape until then.
    return iso_time(instant) if 0 < instant < time.time() + DAY_SECONDS else ""
