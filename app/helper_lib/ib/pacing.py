"""The Gateway's rate limits. Exceeding them causes a disconnect (messages) or an error (history).
"""

from __future__ import annotations

import asyncio
import math
import os
import sqlite3
import tempfile
import time
from collections import deque
from typing import Callable, Deque

from .errors import IbError

# The Gateway accepts 50 messages a second per connection. They are sent in small batches, so that
# the limit holds even if it reads the first of them a quarter of a second late.
MESSAGES_AT_ONCE = 8
BUNCH_SECONDS = 0.25

# Applies to sub-minute bars and live 5-second bars. Longer bars are only throttled gradually.
HISTORY_REQUESTS = 60
# IB counts from when it receives a request, which takes up to a second: its limits are 600 and 15.
HISTORY_WINDOW_SECONDS = 601
IDENTICAL_REQUEST_SECONDS = 16
# Beyond this wait, it is better to fall back to another source of bars.
HISTORY_PATIENCE_SECONDS = 45


class MessagePacer:
    def __init__(self) -> None:
        self._sent: Deque[float] = deque()
        self._turn = asyncio.Lock()

    async def take(self, count: int) -> None:
        """Waits until `count` messages may go out together."""
        async with self._turn:
            while True:
                now = time.monotonic()
                while self._sent and now - self._sent[0] >= BUNCH_SECONDS:
                    self._sent.popleft()
                if len(self._sent) + count <= MESSAGES_AT_ONCE or not self._sent:
                    break
                await asyncio.sleep(BUNCH_SECONDS - (now - self._sent[0]))
            self._sent.extend([now] * count)


def shared_ledger() -> str:
    """Returns the file that counts history requests across processes: the limit is per Gateway, and
    each fetch is a separate process.
    """
    root = os.environ.get("QELT_DATA_ROOT")
    folder = os.path.join(root, "data") if root else tempfile.gettempdir()
    os.makedirs(folder, exist_ok=True)
    return os.path.join(folder, "ib-history-requests.sqlite")


class HistoryPacer:
    """60 requests in 10 minutes, and no identical one within 15 seconds."""

    def __init__(self, ledger: str = ":memory:", now: Callable[[], float] = time.time) -> None:
        self._now = now
        # Autocommit, so that each claim opens and ends its own transaction.
        self._ledger = sqlite3.connect(ledger, timeout=10, isolation_level=None)
        self._ledger.execute("CREATE TABLE IF NOT EXISTS requests (sent REAL, request TEXT)")

    async def take(self, request: str) -> None:
        while True:
            wait = self.claim(request)
            if not wait:
                return
            if wait > HISTORY_PATIENCE_SECONDS:
                raise IbError(
                    f"IB takes {HISTORY_REQUESTS} requests for short bars in 10 minutes; the next"
                    f" may go in {math.ceil(wait)} seconds."
                )
            await asyncio.sleep(wait)

    def claim(self, request: str) -> float:
        """Returns 0 and counts the request if it may be sent now; otherwise the seconds to wait."""
        self._ledger.execute("BEGIN IMMEDIATE")
        try:
            now = self._now()
            # A future timestamp was written before the clock was set back.
            self._ledger.execute(
                "DELETE FROM requests WHERE sent <= ? OR sent > ?",
                (now - HISTORY_WINDOW_SECONDS, now),
            )
            sent = [
                row[0] for row in self._ledger.execute("SELECT sent FROM requests ORDER BY sent")
            ]
            (identical,) = self._ledger.execute(
                "SELECT MAX(sent) FROM requests WHERE request = ?", (request,)
            ).fetchone()
            wait = 0.0
            if len(sent) >= HISTORY_REQUESTS:
                wait = sent[-HISTORY_REQUESTS] + HISTORY_WINDOW_SECONDS - now
            if identical is not None:
                wait = max(wait, identical + IDENTICAL_REQUEST_SECONDS - now)
            if wait <= 0:
                self._ledger.execute("INSERT INTO requests VALUES (?, ?)", (now, request))
            return max(wait, 0.0)
        finally:
            self._ledger.execute("COMMIT")

    def close(self) -> None:
        self._ledger.close()
