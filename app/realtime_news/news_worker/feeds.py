"""Downloads and parses RSS and Atom feeds."""

from __future__ import annotations

import os
import re
import threading
import time
import urllib.request
from dataclasses import dataclass
from typing import Any, Dict, List, Tuple, Union
from urllib.parse import urlsplit
from xml.etree import ElementTree
from xml.etree.ElementTree import Element

from .items import Item, make_item
from .texts import (
    MAX_NAME_LENGTH,
    MAX_SUMMARY_LENGTH,
    MAX_TITLE_LENGTH,
    MAX_URL_LENGTH,
    one_line,
    plain_text,
    utc_time,
    web_url,
)

MAX_FEED_BYTES = 5_000_000
MAX_CATEGORIES = 10
# Yahoo and CNBC refuse clients that don't look like a browser.
HEADERS = {"User-Agent": "Mozilla/5.0", "Accept": "application/xml, text/xml, */*"}
_ATOM = "{http://www.w3.org/2005/Atom}"
_DUBLIN_CORE = "{http://purl.org/dc/elements/1.1/}"


@dataclass(frozen=True)
class Feed:
    id: str
    url: str
    # Empty for the feed's own title.
    name: str = ""


def list_feeds(config: Dict[str, Any]) -> List[Feed]:
    urls = os.environ.get("REALTIME_NEWS_FEED_URLS", "").replace(",", " ").split()
    if urls:
        return [Feed(_id_of(url), url) for url in urls]
    return [Feed(feed["id"], feed["url"], feed.get("name", "")) for feed in config["feeds"]]


def _id_of(url: str) -> str:
    """Without the port, which a stand-in changes at each start."""
    parts = urlsplit(url)
    return re.sub(r"\W+", "_", f"{parts.hostname} {parts.path} {parts.query}").strip("_")


def read_feeds(feeds: List[Feed], timeout_seconds: float) -> Tuple[List[Item], List[str]]:
    """Reads all at once. Returns the items, and one line for each feed that failed."""
    results: Dict[Feed, Union[List[Item], str]] = {}

    def read(feed: Feed) -> None:
        try:
            results[feed] = parse_feed(_download(feed.url, timeout_seconds), feed)
        # A malformed feed must lose only its own items.
        except Exception as problem:
            results[feed] = str(problem) or repr(problem)

    # Daemon threads: a socket timeout doesn't stop a response that trickles in.
    threads = [threading.Thread(target=read, args=(feed,), daemon=True) for feed in feeds]
    deadline = time.monotonic() + timeout_seconds
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join(max(0, deadline - time.monotonic()))

    items, failures = [], []
    for feed in feeds:
        result = results.get(feed, f"no answer within {timeout_seconds} s")
        if isinstance(result, str):
            failures.append(f"{feed.name or feed.url}: {result}")
        else:
            items += result
    return items, failures


def _download(url: str, timeout_seconds: float) -> bytes:
    request = urllib.request.Request(url, headers=HEADERS)
    with urllib.request.urlopen(request, timeout=timeout_seconds) as response:
        body = response.read(MAX_FEED_BYTES + 1)
    if len(body) > MAX_FEED_BYTES:
        raise ValueError(f"the feed is larger than {MAX_FEED_BYTES // 1_000_000} MB")
    return body


def parse_feed(body: bytes, feed: Feed) -> List[Item]:
    """Takes bytes, so that the parser honours a byte-order mark and the declared encoding."""
    if b"<!ENTITY" in body.replace(b"\0", b""):
        raise ValueError("the feed defines XML entities, which could expand without bound")
    try:
        root = ElementTree.fromstring(body.lstrip())
    except ElementTree.ParseError as problem:
        raise ValueError(f"the answer is not valid XML ({problem})") from None
    is_atom = root.tag == f"{_ATOM}feed"
    channel = root if is_atom else root.find("channel")
    if channel is None:
        raise ValueError("the answer is neither RSS nor Atom")
    title = plain_text(_text(channel, "title", f"{_ATOM}title"), MAX_NAME_LENGTH)
    source = {
        "source_id": feed.id,
        "source_name": feed.name or title or feed.id,
        "source_type": "atom" if is_atom else "rss",
        "provider": "feed",
        "origin_url": web_url(_link(channel), feed.url),
        "feed_url": web_url(feed.url),
        "feed_title": title,
    }
    entries = channel.findall(f"{_ATOM}entry" if is_atom else "item")
    items = (_read_entry(entry, source) for entry in entries)
    return [item for item in items if item["title"]]


def _read_entry(entry: Element, source: Dict[str, str]) -> Item:
    entry_id = one_line(_text(entry, "guid", f"{_ATOM}id"), MAX_URL_LENGTH)
    url = web_url(_link(entry), source["feed_url"]) or web_url(entry_id)
    title = plain_text(_text(entry, "title", f"{_ATOM}title"), MAX_TITLE_LENGTH)
    summary = _text(entry, "description", f"{_ATOM}summary", f"{_ATOM}content")
    author = _text(entry, f"{_DUBLIN_CORE}creator", "author", f"{_ATOM}author/{_ATOM}name")
    date = _text(entry, "pubDate", f"{_DUBLIN_CORE}date", f"{_ATOM}published", f"{_ATOM}updated")
    labels = [*entry.findall("category"), *entry.findall(f"{_ATOM}category")][:MAX_CATEGORIES]
    categories = (
        plain_text(label.get("term") or label.text or "", MAX_NAME_LENGTH).replace("|", "/")
        for label in labels
    )
    # Two Atom entries can share an id, while an RSS link may change under the same guid.
    is_shared_id = entry_id and source["source_type"] == "atom"
    key = entry_id + urlsplit(url).path if is_shared_id else entry_id or url
    return make_item(
        key or title,
        **source,
        entry_id=entry_id,
        entry_url=url,
        title=title,
        summary=plain_text(summary, MAX_SUMMARY_LENGTH),
        author=plain_text(author, MAX_NAME_LENGTH),
        categories="|".join(filter(None, categories)),
        published_at_utc=utc_time(date),
    )


def _text(parent: Element, *paths: str) -> str:
    """The text of the first of these children that has any."""
    texts = ("".join(child.itertext()) for path in paths for child in parent.findall(path))
    return next((text for text in texts if text.strip()), "")


def _link(parent: Element) -> str:
    links = parent.findall(f"{_ATOM}link")
    pages = (link.get("href", "") for link in links if link.get("rel", "alternate") == "alternate")
    return _text(parent, "link") or next(pages, "")
