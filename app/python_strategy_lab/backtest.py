"""Replays historical bars through a strategy and prints the result as one JSON document.

The bars come from the running app's server. See contract.md for the rules of the replay.
"""

from __future__ import annotations

import argparse
import json
import os
import sys
from datetime import date, datetime, timedelta, timezone
from typing import Any, Dict, List, NoReturn, Tuple
from urllib.error import HTTPError
from urllib.parse import quote, urlencode
from urllib.request import ProxyHandler, build_opener

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.command_line import parse_arguments
from helper_lib.eastern_time import eastern_date, eastern_instant
from helper_lib.strategy_lab.bar_list import MAX_BARS
from helper_lib.strategy_lab.replay import position_notional, replay
from helper_lib.strategy_lab.reply import LabError, reply_and_exit
from helper_lib.strategy_lab.schedule import Schedule, bar_instant
from helper_lib.strategy_lab.strategy import Strategy
from helper_lib.strategy_lab.summary import summarize


class _Parser(argparse.ArgumentParser):
    def error(self, message: str) -> NoReturn:
        raise LabError(message)


def read_arguments() -> argparse.Namespace:
    yesterday = datetime.now(timezone.utc).date() - timedelta(days=1)
    parser = _Parser(description=__doc__)
    parser.add_argument("--strategy", required=True, help="path of the strategy's file")
    parser.add_argument("--symbol", default="SOXL", type=str.upper)
    parser.add_argument("--start-date", default=str(yesterday - timedelta(days=7)))
    parser.add_argument("--end-date", default=str(yesterday))
    parser.add_argument("--bar-size", default="1 min")
    parser.add_argument("--params", default={}, type=json.loads, help="a JSON object")
    parser.add_argument("--start-time", help="HH:MM:SS, Eastern Time")
    parser.add_argument("--end-time", help="HH:MM:SS, Eastern Time")
    parser.add_argument("--extended-hours", action="store_true")
    parser.add_argument("--check-only", action="store_true", help="only load the strategy")
    parser.add_argument("--max-bars", default=0, type=float, help="test only the newest bars")
    arguments = parse_arguments(parser)
    if not isinstance(arguments.params, dict):
        raise LabError("--params must be a JSON object.")
    return arguments


def fetch_bars(arguments: argparse.Namespace) -> Tuple[List[Dict[str, Any]], List[str]]:
    """Returns the bars and the source's warnings."""
    query = {
        "startDate": arguments.start_date,
        "endDate": arguments.end_date,
        "barSize": arguments.bar_size,
        "extendedHours": "true" if arguments.extended_hours else "false",
    }
    hours = {"startTime": arguments.start_time, "endTime": arguments.end_time}
    query.update({name: time for name, time in hours.items() if time})
    server = f"http://127.0.0.1:{os.environ.get('PORT') or 5020}"
    symbol = quote(arguments.symbol, safe="")
    url = f"{server}/api/strategy-backtest/historical-bars/{symbol}?{urlencode(query)}"
    try:
        try:
            # A system proxy can't reach this computer's loopback address.
            response = build_opener(ProxyHandler({})).open(url)
        except HTTPError as refusal:
            response = refusal
        with response:
            payload = json.load(response)
    except (OSError, ValueError) as error:
        raise LabError(f"Could not read bars from {server}: {error}") from error

    warnings = payload.get("warnings") or []
    begin_after_gap(payload)
    if not payload.get("data"):
        period = f"from {arguments.start_date} to {arguments.end_date}"
        nothing = " ".join([f"No bars for {arguments.symbol} {period}.", *warnings])
        raise LabError(payload.get("error") or nothing)
    refuse_holes(payload, warnings)
    return payload["data"], warnings


def begin_after_gap(payload: Dict[str, Any]) -> None:
    """Drops cached bars from before days that the source no longer keeps, which never come."""
    days = payload.get("cache") or {}
    gone = set(days.get("missingDates") or []).difference(days.get("unresolvedDates") or [])
    if gone:
        begins = eastern_instant(date.fromisoformat(max(gone)) + timedelta(days=1))
        payload["data"] = [bar for bar in payload["data"] if bar_instant(bar["date"]) >= begins]


def refuse_holes(payload: Dict[str, Any], warnings: List[str]) -> None:
    """A trade across missing days would win or lose what the price did meanwhile."""
    first_day = str(eastern_date(bar_instant(payload["data"][0]["date"])))
    days = payload.get("cache") or {}
    # Those that the source itself has lost won't come.
    awaited = set(days.get("missingDates") or []).difference(days.get("lostDates") or [])
    holes = sorted(day for day in awaited if day > first_day)
    if holes:
        missing = f"The bars of {len(holes)} days are missing, from {holes[0]} on."
        raise LabError(" ".join([missing, *warnings, "Try again later."]))


def run_backtest() -> Dict[str, Any]:
    arguments = read_arguments()
    schedule = Schedule(arguments.symbol, arguments.bar_size, arguments.params)
    # First, so that code that doesn't parse fails without waiting for bars.
    strategy = Strategy(arguments.strategy, arguments.params, schedule)
    if arguments.check_only:
        return {}
    bars, warnings = fetch_bars(arguments)
    if 1 <= arguments.max_bars < len(bars):
        kept = int(arguments.max_bars)
        warnings.append(f"Only the newest {kept} of {len(bars)} bars were tested.")
        bars = bars[-kept:]
    result = replay(strategy, schedule, bars, arguments.params)
    return {
        "symbol": arguments.symbol,
        "barSize": arguments.bar_size,
        "range": {
            "start": bars[0]["date"],
            "end": bars[-1]["date"],
            "bars": len(bars),
            "seenAtOnce": min(MAX_BARS, len(bars)),
        },
        "summary": summarize(result, schedule, bars, position_notional(arguments.params)),
        "trades": result.trades,
        "problems": result.problems,
        "output": result.output,
        "warnings": warnings,
    }


if __name__ == "__main__":
    reply_and_exit(run_backtest)
