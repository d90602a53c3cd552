"""The user's fills at all brokers, in one file that many processes share."""

from __future__ import annotations

import json
import os
import sqlite3
from contextlib import suppress
from typing import Any, Dict, List, Optional, Sequence, Tuple

from .eastern_time import eastern_clock, iso_time
from .fills import ESTIMATE, Fill

FILE_NAME = "trades.sqlite"
# How long a process waits while another one writes.
LOCK_SECONDS = 20

# `trade` is the record serialized as the server reads it, so that 100,000 are returned in a quarter
# of a second. `revision` and `settled` decide which of two reports of a fill is more complete.
_TABLES = """
    CREATE TABLE IF NOT EXISTS fills (
        source TEXT, fill TEXT, revision INTEGER, settled INTEGER,
        day TEXT, symbol TEXT, time INTEGER, trade TEXT, account TEXT,
        PRIMARY KEY (source, fill)
    );
    CREATE INDEX IF NOT EXISTS fills_by_day ON fills (source, day);
    CREATE TABLE IF NOT EXISTS sources (source TEXT PRIMARY KEY, known_until INTEGER);
    CREATE TABLE IF NOT EXISTS reports (source TEXT PRIMARY KEY, version TEXT);
    CREATE TABLE IF NOT EXISTS accounts (source TEXT PRIMARY KEY, account TEXT);
"""

_SAVE_FILL = """
    INSERT INTO fills (source, fill, revision, settled, day, symbol, time, trade, account)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (source, fill) DO UPDATE SET
        revision = excluded.revision, settled = excluded.settled, day = excluded.day,
        symbol = excluded.symbol, time = excluded.time, trade = excluded.trade,
        account = coalesce(excluded.account, fills.account)
    WHERE (excluded.revision, excluded.settled) >= (fills.revision, fills.settled)
"""

# Activity reports name no account: their fills count for every one.
_OF_ACCOUNT = """source = :source AND (account IS NULL OR account IS
    (SELECT account FROM accounts WHERE source = :source))"""


# Up to its last fill, an activity report has the true ones.
_DROP_ESTIMATES = """
    DELETE FROM fills WHERE source = :source AND fill GLOB :estimates AND time <=
        (SELECT max(time) FROM fills WHERE source = :source AND account IS NULL)
"""


class TradeStore:
    """Reads the fills of each source's current account, such as a paper or a live one."""

    def __init__(self, folder: str) -> None:
        os.makedirs(folder, exist_ok=True)
        path = os.path.join(folder, FILE_NAME)
        _make_private(path)
        self._file = sqlite3.connect(path, timeout=LOCK_SECONDS)
        self._file.executescript(_TABLES)

    def open_account(self, source: str, account: str) -> None:
        """Makes it the current account."""
        with self._file:
            self._file.execute("INSERT OR REPLACE INTO accounts VALUES (?, ?)", (source, account))

    def _find(self, query: str, key: str) -> Any:
        """Returns the value that a query selects; None without one."""
        row = self._file.execute(query, (key,)).fetchone()
        return row and row[0]

    def _account(self, source: str) -> Optional[str]:
        return self._find("SELECT account FROM accounts WHERE source = ?", source)

    def _progress_key(self, source: str) -> str:
        account = self._account(source)
        return f"{source} {account}" if account else source

    def save(
        self,
        source: str,
        fills: Sequence[Fill],
        known_until: Optional[int],
        is_report: bool = False,
    ) -> int:
        """Upserts the fills, never overwriting a more complete report, and returns how many were
        written. After `known_until` (epoch milliseconds) the source may have fills not stored here.
        """
        before = self._file.total_changes
        account = None if is_report else self._account(source)
        with self._file:
            rows = ((*_row(source, fill), account) for fill in fills)
            self._file.executemany(_SAVE_FILL, rows)
            changed = self._file.total_changes - before
            self._file.execute(_DROP_ESTIMATES, {"source": source, "estimates": f"{ESTIMATE}*"})
            if known_until is not None:
                self._file.execute(
                    "INSERT OR REPLACE INTO sources VALUES (?, ?)",
                    (self._progress_key(source), known_until),
                )
        return changed

    def count(self, source: str) -> int:
        rows = self._file.execute(
            f"SELECT count(*) FROM fills WHERE {_OF_ACCOUNT}", {"source": source}
        )
        return int(rows.fetchone()[0])

    def known_until(self, source: str) -> Optional[int]:
        query = "SELECT known_until FROM sources WHERE source = ?"
        return self._find(query, self._progress_key(source))

    def report_version(self, source: str) -> Optional[str]:
        """Returns the version of the activity report that was imported last."""
        return self._find("SELECT version FROM reports WHERE source = ?", source)

    def note_report(self, source: str, version: str) -> None:
        with self._file:
            self._file.execute("INSERT OR REPLACE INTO reports VALUES (?, ?)", (source, version))

    def days(self, source: str) -> List[str]:
        """Returns the days that have trades, newest first."""
        rows = self._file.execute(
            f"SELECT DISTINCT day FROM fills WHERE {_OF_ACCOUNT} ORDER BY day DESC",
            {"source": source},
        )
        return [day for day, in rows]

    def trades(self, source: str, day: str = "", month: str = "", symbol: str = "") -> List[str]:
        """Returns each trade as JSON, oldest first. An empty filter matches all."""
        rows = self._file.execute(
            f"SELECT trade FROM fills WHERE {_OF_ACCOUNT} AND day BETWEEN :day AND :day || '~'"
            " AND day BETWEEN :month AND :month || '~' AND :symbol IN ('', symbol)"
            " ORDER BY time, rowid",
            {"source": source, "day": day, "month": month, "symbol": symbol},
        )
        return [trade for trade, in rows]


def _make_private(path: str) -> None:
    """Lets only the user read the file, which SQLite would create for everyone. Its journal takes
    over the permissions."""
    os.close(os.open(path, os.O_CREAT, 0o600))
    with suppress(PermissionError):  # on a file system without permissions
        os.chmod(path, 0o600)


def _row(source: str, fill: Fill) -> Tuple[object, ...]:
    # Interactive Brokers repeats a corrected fill with a higher number at the end of its id.
    key, stop, number = fill.id.rpartition(".")
    revision = int(number) if stop and number.isdigit() else None
    trade = _trade(fill)
    return (
        source,
        fill.id if revision is None else key,
        revision or 0,
        fill.commission is not None,
        trade["tradeDate"],
        fill.symbol,
        fill.time,
        json.dumps(trade, separators=(",", ":")),
    )


def _trade(fill: Fill) -> Dict[str, object]:
    clock = eastern_clock(fill.time / 1000).isoformat(" ")
    return {
        "tradeId": fill.id,
        "ibOrderId": fill.order_id,
        "symbol": fill.symbol,
        "side": "SELL" if fill.quantity < 0 else "BUY",
        "tradeDate": clock[:10],
        "quantity": fill.quantity,
        "absQuantity": abs(fill.quantity),
        "price": fill.price,
        **({} if fill.multiplier == 1 else {"multiplier": fill.multiplier}),
        **({"isEstimated": True} if fill.id.startswith(ESTIMATE) else {}),
        "commission": fill.commission or 0,
        "realizedPnl": fill.realized,
        "dateTime": clock,
        "isoTime": iso_time(fill.time / 1000),
        "timestamp": fill.time,
    }
