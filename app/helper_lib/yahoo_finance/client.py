"""HTTP access to Yahoo Finance: cookie and crumb, limits, and backing off."""

from __future__ import annotations

import http.client
import json
import os
import re
import socket
import threading
import time
import urllib.error
import urllib.request
from concurrent.futures import ThreadPoolExecutor
from typing import Any, Callable, Iterable, List, Mapping, Optional, Tuple, TypeVar, Union
from urllib.parse import urlencode

from .values import Record

DEFAULT_API_BASE = "https://query1.finance.yahoo.com"
DEFAULT_COOKIE_URL = "https://fc.yahoo.com"
TIMEOUT_SECONDS = 8
MAX_PARALLEL_REQUESTS = 4
MAX_REPLY_BYTES = 5_000_000
# Past this many, each further request would only wait out its own timeout.
MAX_NETWORK_FAILURES = 3

Item = TypeVar("Item")
Result = TypeVar("Result")


class YahooError(Exception):
    """Why Yahoo returned no data, for the user to read."""


class RateLimited(YahooError):
    def __init__(self) -> None:
        super().__init__("Yahoo Finance rate limit reached (HTTP 429). Try again later.")


class NotFound(YahooError):
    """Yahoo itself says that it has nothing for the symbol."""


class YahooClient:
    """Safe to share between threads. After a 429 it sends nothing more."""

    def __init__(self) -> None:
        base = os.environ.get("YAHOO_FINANCE_API_BASE", "").rstrip("/")
        self._base = base or DEFAULT_API_BASE
        self._cookie_url = base or DEFAULT_COOKIE_URL
        self._opener = urllib.request.build_opener(urllib.request.HTTPCookieProcessor())
        # Yahoo rejects both a library's user agent and a full browser's.
        self._opener.addheaders = [("User-Agent", "Mozilla/5.0")]
        self._slots = threading.Semaphore(MAX_PARALLEL_REQUESTS)
        self._crumb_lock = threading.Lock()
        self._crumb: Union[str, YahooError, None] = None
        self._network_failures = 0
        self._halted_by: Optional[YahooError] = None

    def get(self, path: str, query: Mapping[str, Any]) -> Record:
        return _parse(*self._send(f"{self._base}{path}?{urlencode(query)}"))

    def get_with_crumb(
        self, path: str, query: Mapping[str, Any], body: Optional[Record] = None
    ) -> Record:
        """POSTs when there is a body. A rejected crumb is replaced once."""
        crumb = None
        for _ in range(2):
            crumb = self._get_crumb(rejected=crumb)
            url = f"{self._base}{path}?{urlencode({**query, 'crumb': crumb})}"
            status, content = self._send(url, body)
            if status != 401:
                break
        return _parse(status, content)

    def _get_crumb(self, rejected: Optional[str]) -> str:
        with self._crumb_lock:
            if self._crumb in (None, rejected):
                try:
                    self._crumb = self._fetch_crumb()
                except YahooError as error:
                    self._crumb = error
            if isinstance(self._crumb, YahooError):
                raise self._crumb
            return str(self._crumb)

    def _fetch_crumb(self) -> str:
        # Replies with 404, but sets the cookie.
        self._send(self._cookie_url)
        status, content = self._send(f"{self._base}/v1/test/getcrumb")
        crumb = content.decode("utf-8", "replace").strip()
        if status != 200 or not re.fullmatch(r"[^\s<{]{1,64}", crumb):
            raise YahooError(f"Yahoo Finance refused to open a session (HTTP {status}).")
        return crumb

    def _send(self, url: str, body: Optional[Record] = None) -> Tuple[int, bytes]:
        request = urllib.request.Request(url)
        if body is not None:
            request.data = json.dumps(body).encode()
            request.add_header("Content-Type", "application/json")
        with self._slots:
            if self._halted_by:
                raise self._halted_by
            try:
                return self._exchange(request)
            except RateLimited as error:
                self._halted_by = error
                raise
            except (OSError, http.client.HTTPException) as problem:
                failure = _describe_network_failure(problem)
                self._network_failures += 1
                if self._network_failures >= MAX_NETWORK_FAILURES:
                    self._halted_by = self._halted_by or failure
                raise failure from None

    def _exchange(self, request: urllib.request.Request) -> Tuple[int, bytes]:
        deadline = time.monotonic() + TIMEOUT_SECONDS
        try:
            response = self._opener.open(request, timeout=TIMEOUT_SECONDS)
        except urllib.error.HTTPError as refusal:
            response = refusal
        with response:
            if response.status == 429:
                raise RateLimited()
            content = bytearray()
            while chunk := response.read1(65_536):
                content += chunk
                if len(content) > MAX_REPLY_BYTES:
                    raise YahooError("Yahoo Finance sent a reply that is too large.")
                if time.monotonic() > deadline:
                    raise socket.timeout()
            return response.status, bytes(content)


def _describe_network_failure(problem: Exception) -> YahooError:
    reason = getattr(problem, "reason", problem)
    if isinstance(reason, socket.timeout):
        return YahooError(f"Yahoo Finance did not reply within {TIMEOUT_SECONDS} seconds.")
    return YahooError(f"Yahoo Finance can't be reached: {str(reason) or type(problem).__name__}")


def _parse(status: int, content: bytes) -> Record:
    try:
        reply = json.loads(content)
    except (ValueError, RecursionError):
        reply = None
    # A proxy's or a retired endpoint's 404 says nothing about the symbol.
    if status == 404 and isinstance(reply, dict) and re.search(rb"No .*found|not found", content):
        raise NotFound("Yahoo Finance has no data for this symbol.")
    if status != 200:
        raise YahooError(f"Yahoo Finance failed with HTTP {status}.")
    if not isinstance(reply, dict):
        raise unreadable()
    return reply


def unreadable() -> YahooError:
    return YahooError("Yahoo Finance sent a reply that can't be read.")


def run_parallel(
    fetch: Callable[[Item], Result], items: Iterable[Item]
) -> List[Union[Result, YahooError]]:
    """Each item's result or its failure, in the items' order."""

    def attempt(item: Item) -> Union[Result, YahooError]:
        try:
            return fetch(item)
        except YahooError as error:
            return error

    with ThreadPoolExecutor(MAX_PARALLEL_REQUESTS) as pool:
        return list(pool.map(attempt, items))
