"""Price bars: serialization, and aggregation into longer bars."""

from __future__ import annotations

import json
import math
import re
from datetime import date, datetime, timedelta
from functools import lru_cache
from typing import Dict, Iterable, List, NamedTuple, Optional, Tuple

from .eastern_time import DAY_SECONDS, EPOCH, eastern_date, eastern_instant, iso_time
from .trading_calendar import (
    EXTENDED_CLOSE,
    PREMARKET_OPEN,
    REGULAR_OPEN,
    is_trading_day,
    regular_close,
    session,
)

_UNIT_SECONDS = {
    "s": 1, "sec": 1, "secs": 1, "second": 1, "seconds": 1,
    "m": 60, "min": 60, "mins": 60, "minute": 60, "minutes": 60,
    "h": 3600, "hr": 3600, "hrs": 3600, "hour": 3600, "hours": 3600,
    "d": 86400, "day": 86400, "days": 86400,
    "w": 604800, "wk": 604800, "wks": 604800, "week": 604800, "weeks": 604800,
}  # fmt: skip


class Bar(NamedTuple):
    # Epoch seconds.
    start: float
    open: float
    high: float
    low: float
    close: float
    volume: float


def bar_seconds(text: str) -> int:
    """Parses a bar size such as "5 mins" to seconds."""
    found = re.match(r"\s*(\d+(?:\.\d+)?)\s*([a-z]+)", text.lower())
    unit = _UNIT_SECONDS.get(found[2]) if found else None
    # Absorbs floating-point error, so that 1.1 hours is 3960 seconds and not 3959.
    seconds = int(float(found[1]) * unit + 1e-6) if found and unit else 0
    if seconds < 1 or (seconds > DAY_SECONDS and seconds % DAY_SECONDS):
        raise ValueError(f'"{text}" is not a bar size such as "5 mins" or "1 day".')
    return seconds


def whole(number: float) -> float:
    """Returns an int for a whole number, so that it serializes without a decimal point."""
    return int(number) if float(number).is_integer() else number


def make_bar(start: float, *figures: object) -> Optional[Bar]:
    """Builds a bar from a source's values; None when a price is missing (no trades)."""
    bar = Bar(
        start,
        *(
            whole(one) if isinstance(one, (int, float)) and 0 < one < math.inf else 0
            for one in figures
        ),
    )
    return bar if all(bar[1:5]) else None


def write_bars(bars: Iterable[Bar]) -> bytes:
    """Serializes bars as a JSON list without brackets, so that days can be concatenated."""
    records = [{"date": iso_time(bar.start), **dict(zip(Bar._fields[1:], bar[1:]))} for bar in bars]
    return json.dumps(records, separators=(",", ":"), allow_nan=False)[1:-1].encode()


def read_bars(text: bytes) -> List[Bar]:
    """The inverse of `write_bars`."""
    return [
        Bar(datetime.fromisoformat(start[:-1] + "+00:00").timestamp(), *figures)
        for start, *figures in (record.values() for record in json.loads(b"[%b]" % text))
    ]


def bar_times(text: bytes) -> Tuple[str, str]:
    """Returns the start times of the first and the last bar."""
    # Each serialized bar begins with its start time, which has a fixed width.
    start = slice(len('{"date":"'), len('{"date":"2026-03-02T14:30:00.000Z'))
    return text[start].decode(), text[text.rindex(b"{") :][start].decode()


def day_stamp(day: date, around_the_clock: bool) -> int:
    """Returns the timestamp of a daily bar, which is the same for every source."""
    return eastern_instant(day, 0 if around_the_clock else REGULAR_OPEN)


@lru_cache(maxsize=None)
def _session_bounds(day: date, around_the_clock: bool) -> List[int]:
    """The times that no intraday bar spans."""
    bounds = [PREMARKET_OPEN, REGULAR_OPEN, regular_close(day), EXTENDED_CLOSE]
    return [eastern_instant(day, bound) for bound in ([0, 1440] if around_the_clock else bounds)]


def bar_end(start: float, seconds: int, around_the_clock: bool) -> float:
    """Returns when a bar closes: the last one of a session ends with it."""
    day = eastern_date(start)
    if seconds < DAY_SECONDS:
        bounds = _session_bounds(day, around_the_clock)
        return min([start + seconds, *(bound for bound in bounds if bound > start)])
    days = seconds // DAY_SECONDS
    last = first_of_group(day, days) + timedelta(days=days - 1)
    if around_the_clock:
        # Daily bars of pairs are UTC days.
        return ((last - EPOCH).days + 1) * DAY_SECONDS
    while not is_trading_day(last):
        last -= timedelta(days=1)
    return eastern_instant(last, regular_close(last))


def lengthen_bars(
    day: date, bars: Iterable[Bar], seconds: int, around_the_clock: bool
) -> List[Bar]:
    """Aggregates one day's bars into longer ones. Counting restarts with each session."""
    starts = _session_bounds(day, around_the_clock)
    groups: Dict[float, List[Bar]] = {}
    for bar in bars:
        phase = max(start for start in starts if start <= bar.start)
        start = bar.start - (bar.start - phase) % seconds
        groups.setdefault(start, []).append(bar)
    return [join_bars(group, start) for start, group in groups.items()]


def join_session(day: date, bars: List[Bar], around_the_clock: bool) -> List[Bar]:
    """Builds the daily bar from intraday ones; none without any."""
    if not around_the_clock:
        opens, closes = session(day, extended=False, around_the_clock=False)
        # Yahoo reports the official close as a bar of its own, without volume.
        bars = [
            bar
            for bar in bars
            if opens <= bar.start < closes or (bar.start == closes and not bar.volume)
        ]
    return [join_bars(bars, day_stamp(day, around_the_clock))] if bars else []


def first_of_group(day: date, days: int) -> date:
    """The first day of the bar that a day belongs to. Weeks begin on Monday."""
    return day - timedelta(days=(day.toordinal() - 1) % days)


def join_days(bars: Dict[date, Bar], seconds: int, around_the_clock: bool) -> List[Bar]:
    """Aggregates daily bars into multi-day bars, each stamped with its first trading day."""
    length = seconds // DAY_SECONDS
    groups: Dict[date, List[Bar]] = {}
    for day, bar in bars.items():
        groups.setdefault(first_of_group(day, length), []).append(bar)
    joined = []
    for first, group in groups.items():
        while not (around_the_clock or is_trading_day(first)):
            first += timedelta(days=1)
        joined.append(join_bars(group, day_stamp(first, around_the_clock)))
    return joined


def join_bars(bars: List[Bar], start: float) -> Bar:
    """Returns one bar for all of them, which begins at `start`."""
    return Bar(
        start,
        bars[0].open,
        max(bar.high for bar in bars),
        min(bar.low for bar in bars),
        bars[-1].close,
        whole(sum(bar.volume for bar in bars)),
    )
