"""Bars of Yahoo Finance's chart service."""

from __future__ import annotations

import struct
from datetime import date, timedelta
from itertools import zip_longest
from typing import Dict, List, Optional, Tuple
from urllib.parse import quote

from ..bars import Bar, day_stamp, join_bars, make_bar
from ..eastern_time import DAY_SECONDS, EPOCH, eastern_date, eastern_instant
from ..yahoo_quotes import shortest_float, yahoo_id
from . import BarSource, SourceError, UnsupportedSymbol, Wanted
from .web import ask

DEFAULT_BASE = "https://query1.finance.yahoo.com/v8/finance/chart"
INTERVALS = {86_400: "1d", 3600: "60m", 1800: "30m", 900: "15m", 300: "5m", 120: "2m", 60: "1m"}

# History depth and span per request. The day on which a limit falls is incomplete.
DAYS_KEPT = {3600: 729, 60: 29}
OTHER_DAYS_KEPT = 59
MINUTE_DAYS_AT_ONCE = 7

# Those of the exchanges whose hours are New York's.
TORONTO = "America/Toronto"
TIME_ZONES = ("America/New_York", TORONTO)

# For dates before a symbol's first day, the service returns this error instead of no bars.
NO_BARS = "exist for startdate"


def _describe(answer: Dict[str, object]) -> Optional[str]:
    chart = answer.get("chart")
    error = chart.get("error") if isinstance(chart, dict) else None
    if not isinstance(error, dict):
        return None
    return str(error.get("description") or error.get("code") or "") or None


def _price(value: object) -> object:
    """Prices are 32-bit floats printed as 64-bit ones: 187.14999389648438 is 187.15."""
    if not isinstance(value, float) or abs(value) > 1e30:
        return value
    packed = struct.pack("<f", value)
    return shortest_float(packed) if struct.unpack("<f", packed)[0] == value else value


class YahooSource(BarSource):
    label = "YF"
    cache_name = "yf"
    only_trades = True
    sizes = INTERVALS

    def __init__(self, base: Optional[str]) -> None:
        self._base = (base or DEFAULT_BASE).rstrip("/")
        # Some finished days come with null prices, or not at all.
        self.backup_sizes: Tuple[int, ...] = (300, 3600)

    def days_kept(self, seconds: int) -> Optional[int]:
        return None if seconds >= DAY_SECONDS else DAYS_KEPT.get(seconds, OTHER_DAYS_KEPT)

    def days_at_once(self, wanted: Wanted) -> int:
        return MINUTE_DAYS_AT_ONCE if wanted.seconds == 60 else 100_000

    def fetch(self, wanted: Wanted, first: date, last: date) -> List[Bar]:
        start, end = eastern_instant(first), eastern_instant(last + timedelta(days=1))
        if wanted.around_the_clock and wanted.seconds >= DAY_SECONDS:
            # Crypto days are UTC days.
            start, end = ((day - EPOCH).days * DAY_SECONDS for day in (first, last + timedelta(1)))
        query = {
            "period1": start,
            "period2": end,
            "interval": INTERVALS[wanted.seconds],
            "includePrePost": "true" if wanted.extended else "false",
            "events": "history",
            "lang": "en-US",
            "region": "US",
        }
        address = f"{self._base}/{quote(yahoo_id(wanted.symbol), safe='')}"
        headers = {"Accept": "application/json", "User-Agent": "Mozilla/5.0"}
        try:
            answer = ask(self.label, address, query, headers, _describe)
            problem = _describe(answer)
            if problem:
                raise SourceError(problem)
        except SourceError as refusal:
            if NO_BARS in str(refusal).lower():
                return []
            raise
        try:
            return self._read(answer, wanted)
        except (LookupError, TypeError, ValueError, AttributeError):
            raise SourceError(f"{self.label} sent an answer that can't be read.") from None

    def _read(self, answer: Dict[str, object], wanted: Wanted) -> List[Bar]:
        result = answer["chart"]["result"][0]  # type: ignore[index]
        zone = result.get("meta", {}).get("exchangeTimezoneName") or TIME_ZONES[0]
        if not wanted.around_the_clock and zone not in TIME_ZONES:
            raise UnsupportedSymbol(
                f"{wanted.symbol} trades outside New York's hours."
                " Only symbols of the US market have charts here."
            )
        if zone == TORONTO:
            # A day without bars may be a Canadian holiday.
            self.backup_sizes = ()
        times = result.get("timestamp") or []
        quotes = result["indicators"]["quote"][0]
        columns = [quotes.get(name) or [] for name in ("open", "high", "low", "close", "volume")]
        bars: Dict[float, Bar] = {}
        for time, *figures in zip_longest(times, *columns):
            start = self._start(time, wanted)
            *prices, volume = figures
            bar = make_bar(start, *map(_price, prices), volume)
            if bar and start in bars:
                # The current day can come twice, the second time with the latest quote.
                volume = max(bar.volume, bars[start].volume)
                bar = join_bars([bars[start], bar], start)._replace(volume=volume)
            if bar:
                bars[start] = bar
        return list(bars.values())

    def _start(self, time: int, wanted: Wanted) -> int:
        if wanted.seconds < DAY_SECONDS:
            return time
        day = EPOCH + timedelta(seconds=time) if wanted.around_the_clock else eastern_date(time)
        return day_stamp(day, wanted.around_the_clock)
