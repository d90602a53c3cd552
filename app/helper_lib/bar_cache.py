"""Bars that were fetched once, kept in a file that many processes share.

A row holds one day as ready-made JSON: a year of 1-minute bars comes out without reading any of its
98,000 bars. Only whole days are kept, so nothing here ever has to be completed.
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
    """Which bars: days of different series have nothing to do with one another."""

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
    """It never fails: whatever is wrong with the file, bars can be had without it. `problem` then
    tells why, and the bars of this process are kept in memory."""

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
        """All bars of the symbol from this source, whatever their size."""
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
            # The next process starts a new file; what this one held can be fetched again.
            self._file.close()
            with suppress(OSError):
                os.replace(self._path, f"{self._path}.damaged")
        self._open(":memory:")
