"""Stores the user's fills and returns them as trades. Runs may overlap.

python3 trade_data_store.py --root FOLDER --source ib query-trades --month 2026-03

| command                                          | answer                                 |
| summary-meta                                     | empty, count, updatedAt, reportVersion |
| query-trades [--date] [--month] [--symbol]       | trades, count, days, source, updatedAt |
| upsert-ib-json --input -                         | incoming, accepted, leftOut, upserted, |
| upsert-simulation-json --input -                 | total, partitionsWritten (days),       |
| import-flex-csv --csv FILE                       | updatedAt                              |

`--account` makes that account of the source the current one. Only its fills are returned, and those
that name none.

The upserts read {"executions": [...]} from the standard input, in the broker services' format.
The last line of the standard output is the answer: one JSON object with `success`, `storagePath`
and, where `success` is false, `error`. With `--lines` the trades of a query precede it, 1,000 per
line.

Dates (YYYY-MM-DD) and months (YYYY-MM) are Eastern Time; NEWEST stands for the last one with
trades, ALL for no filter. `days` are all that have trades, the newest first.

The `commission` of a trade is negative for a cost, and `realizedPnl` is net of it. `updatedAt`
is the time until which the source's fills are complete. `leftOut` counts the skipped fills
by reason. `reportVersion` is the modification time, in nanoseconds, of the report imported last.
"""

import argparse
import json
import os
import sqlite3
import sys
import time
from typing import BinaryIO, Counter, Dict, List, Optional

from helper_lib.activity_report import read_report
from helper_lib.command_line import Arguments
from helper_lib.eastern_time import eastern_date, iso_time
from helper_lib.fills import Fill, read_execution, read_fills
from helper_lib.trade_store import TradeStore

TRADES_A_LINE = 1000
NEWEST = "NEWEST"

Answer = Dict[str, object]


def read_symbol(text: str) -> str:
    return text.strip().upper()


def read_period(text: str) -> str:
    text = text.strip().upper()
    return "" if text == "ALL" else text


def read_arguments(arguments: List[str]) -> argparse.Namespace:
    parser = Arguments(description=__doc__.splitlines()[0])
    parser.add_argument("--root", required=True)
    parser.add_argument("--source", choices=("ib", "simulation"), default="ib")
    parser.add_argument("--account")
    commands = parser.add_subparsers(dest="command", required=True)
    commands.add_parser("summary-meta")
    query = commands.add_parser("query-trades")
    query.add_argument("--date", type=read_period, default="")
    query.add_argument("--month", type=read_period, default="")
    query.add_argument("--symbol", type=read_symbol, default="")
    query.add_argument("--lines", action="store_true")
    for name in ("upsert-ib-json", "upsert-simulation-json"):
        commands.add_parser(name).add_argument("--input", choices=("-",), default="-")
    commands.add_parser("import-flex-csv").add_argument("--csv", required=True)
    return parser.parse_args(arguments)


def updated_at(store: TradeStore, source: str) -> Optional[str]:
    known_until = store.known_until(source)
    return None if known_until is None else iso_time(known_until / 1000)


def query(store: TradeStore, options: argparse.Namespace, output: BinaryIO) -> Answer:
    source = options.source
    days = store.days(source)
    newest = days[0] if days else ""
    day = newest if options.date == NEWEST else options.date
    month = newest[:7] if options.month == NEWEST else options.month
    trades = store.trades(source, day, month, options.symbol)
    answer: Answer = {
        "source": source,
        "count": len(trades),
        "days": days,
        "updatedAt": updated_at(store, source),
    }
    if not options.lines:
        return {**answer, "trades": [json.loads(trade) for trade in trades]}
    for start in range(0, len(trades), TRADES_A_LINE):
        output.write(f"[{','.join(trades[start:start + TRADES_A_LINE])}]\n".encode())
    return answer


def save(
    store: TradeStore,
    source: str,
    fills: List[Fill],
    left_out: Counter[str],
    known_until: Optional[int],
    is_report: bool = False,
) -> Answer:
    upserted = store.save(source, fills, known_until, is_report)
    return {
        "incoming": len(fills) + sum(left_out.values()),
        "accepted": len(fills),
        "leftOut": left_out,
        "upserted": upserted,
        "total": store.count(source),
        "partitionsWritten": len({eastern_date(fill.time / 1000) for fill in fills}),
        "updatedAt": updated_at(store, source),
    }


def carry_out(options: argparse.Namespace, output: BinaryIO) -> Answer:
    source = options.source
    store = TradeStore(options.root)
    if options.account:
        store.open_account(source, options.account)
    if options.command == "summary-meta":
        count = store.count(source)
        return {
            "empty": count == 0,
            "count": count,
            "updatedAt": updated_at(store, source),
            "reportVersion": store.report_version(source),
        }
    if options.command == "query-trades":
        return query(store, options, output)
    if options.command == "import-flex-csv":
        with open(options.csv, encoding="utf-8-sig", errors="replace", newline="") as report:
            fills, left_out = read_report(report)
        # The report has no creation time, so it counts as complete only up to its last fill.
        last = max([store.known_until(source) or 0, *(fill.time for fill in fills)])
        answer = save(store, source, fills, left_out, last or None, is_report=True)
        store.note_report(source, str(os.stat(options.csv).st_mtime_ns))
        return answer
    fills, left_out = read_fills(json.load(sys.stdin)["executions"], read_execution)
    # A fill without its commission must be fetched again.
    unsettled = (fill.time for fill in fills if fill.commission is None)
    return save(store, source, fills, left_out, min([int(time.time() * 1000), *unsettled]))


def main(arguments: List[str], output: BinaryIO) -> int:
    answer: Answer = {"success": True}
    try:
        options = read_arguments(arguments)
        answer["storagePath"] = options.root
        answer.update(carry_out(options, output))
    except sqlite3.Error as problem:
        reason = f"The trade store in {options.root} can't be used: {problem}"
        answer.update(success=False, error=reason)
    except (OSError, ValueError) as problem:
        answer.update(success=False, error=str(problem))
    output.write(json.dumps(answer).encode() + b"\n")
    return 0 if answer["success"] else 1


if __name__ == "__main__":
    # An unbuffered standard output may write only a part of a long line.
    with open(sys.stdout.fileno(), "wb", closefd=False) as standard_output:
        sys.exit(main(sys.argv[1:], standard_output))
