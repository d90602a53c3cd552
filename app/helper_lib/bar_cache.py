"""A cache of fetched bars, in one file that many processes share.

Each row holds one day as serialized JSON, so a year of 1-minute bars is returned without parsing
its 98,000 bars. Only complete days are cached, so no row ever needs extending.
"""

from __future__ import annotations

import os
import sqlite3
import zlib
from contextlib import suppress
from datetime import date
from typing import Dict, NamedTuple, Optional, Sequence, Tuple

FILE_NAME = "bars.sqlite"
# How long a process waits while another one writes.
LOCK_SECONDS = 20

_TABLE = """
    CREATE TABLE IF NOT EXISTS days (
        source TEXT, symbol TEXT, seconds INTEGER, extended INTEGER, day TEXT,
        fetched_at INTEGER, bars BLOB,
        PRIMARY KEY (source, symbol, seconds, extended, day)
    )
"""


class Series(NamedTuple):
    """The cache key of one series of bars."""

    source: str
    symbol: str
    seconds: int
    extended: bool


class CachedDay(NamedTuple):
    # Epoch seconds.
    fetched_at: int
    # Empty when nothing was traded.
    bars: bytes


class BarCache:
    """Never raises, since bars can be fetched without the cache. If the file is unusable, `problem`
    says why and this process caches in memory.
    """

    def __init__(self, folder: str) -> None:
        self.problem: Optional[str] = None
        self._path = os.path.join(folder, FILE_NAME)
        try:
            os.makedirs(folder, exist_ok=True)
            self._open(self._path)
        except (sqlite3.Error, OSError) as problem:
            self._recover(problem)

    def close(self) -> None:
        self._file.close()

    def read(self, series: Series, first: date, last: date) -> Dict[date, CachedDay]:
        try:
            rows = self._file.execute(
                "SELECT day, fetched_at, bars FROM days WHERE source = ? AND symbol = ?"
                " AND seconds = ? AND extended = ? AND day BETWEEN ? AND ? ORDER BY day",
                (*series, first.isoformat(), last.isoformat()),
            )
            return {
                date.fromisoformat(day): CachedDay(fetched_at, zlib.decompress(bars))
                for day, fetched_at, bars in rows
            }
        except (sqlite3.Error, zlib.error) as problem:
            self._recover(problem)
            return {}

    def write(self, series: Series, days: Dict[date, CachedDay]) -> None:
        rows = [
            (*series, day.isoformat(), fetched_at, zlib.compress(bars, 1))
            for day, (fetched_at, bars) in days.items()
        ]
        self._change("INSERT OR REPLACE INTO days VALUES (?, ?, ?, ?, ?, ?, ?)", rows)

    def forget(self, series: Series) -> None:
        """Deletes all bars of the symbol from this source, of every bar size."""
        self._change(
            "DELETE FROM days WHERE source = ? AND symbol = ?", [(series.source, series.symbol)]
        )

    def _change(self, statement: str, rows: Sequence[Tuple[object, ...]]) -> None:
        try:
            with self._file:
                self._file.executemany(statement, rows)
        except sqlite3.Error as problem:
            self._recover(problem)

    def _open(self, path: str) -> None:
        self._file = sqlite3.connect(path, timeout=LOCK_SECONDS)
        self._file.execute(_TABLE)

    def _recover(self, problem: Exception) -> None:
        self.problem = f"The bar cache could not be used: {problem}"
        damaged = not isinstance(problem, (sqlite3.OperationalError, OSError))
        if damaged:
            # The next process creates a new file; the lost bars can be fetched again.
            self._file.close()
            with suppress(OSError):
                os.replace(self._path, f"{self._path}.damaged")
        self._open(":memory:")
