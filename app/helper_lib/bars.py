"""Price bars: how they are written, and how longer ones are made of shorter ones."""

from __future__ import annotations

import json
import math
import re
from datetime import date, datetime, timedelta
from typing import Dict, Iterable, List, NamedTuple, Optional, Tuple

from .eastern_time import DAY_SECONDS, eastern_instant, iso_time
from .trading_calendar import PREMARKET_OPEN, REGULAR_OPEN, is_trading_day, regular_close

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
    """The length that a text such as "5 mins" means."""
    found = re.match(r"\s*(\d+(?:\.\d+)?)\s*([a-z]+)", text.lower())
    unit = _UNIT_SECONDS.get(found[2]) if found else None
    # The small addition keeps 1.1 hours, 3960 seconds, from becoming 3959.
    seconds = int(float(found[1]) * unit + 1e-6) if found and unit else 0
    if seconds < 1 or (seconds > DAY_SECONDS and seconds % DAY_SECONDS):
        raise ValueError(f'"{text}" is not a bar size such as "5 mins" or "1 day".')
    return seconds


def whole(number: float) -> float:
    """Written without a point when it needs none."""
    return int(number) if float(number).is_integer() else number


def make_bar(start: float, *figures: object) -> Optional[Bar]:
    """A bar of a source's own figures, or none when a price is missing: nothing was traded."""
    bar = Bar(
        start,
        *(
            whole(one) if isinstance(one, (int, float)) and 0 < one < math.inf else 0
            for one in figures
        ),
    )
    return bar if all(bar[1:5]) else None


def write_bars(bars: Iterable[Bar]) -> bytes:
    """The bars as the inside of a JSON list, so that the texts of several days can be joined."""
    records = [{"date": iso_time(bar.start), **dict(zip(Bar._fields[1:], bar[1:]))} for bar in bars]
    return json.dumps(records, separators=(",", ":"), allow_nan=False)[1:-1].encode()


def read_bars(text: bytes) -> List[Bar]:
    """What `write_bars` wrote."""
    return [
        Bar(datetime.fromisoformat(start[:-1] + "+00:00").timestamp(), *figures)
        for start, *figures in (record.values() for record in json.loads(b"[%b]" % text))
    ]


def bar_times(text: bytes) -> Tuple[str, str]:
    """When the first and the last bar start."""
    # Each bar begins with its start, which is always as long.
    start = slice(len('{"date":"'), len('{"date":"2026-03-02T14:30:00.000Z'))
    return text[start].decode(), text[text.rindex(b"{") :][start].decode()


def day_stamp(day: date, around_the_clock: bool) -> int:
    """Where the bar of a whole day starts, whatever source it comes from."""
    return eastern_instant(day, 0 if around_the_clock else REGULAR_OPEN)


def lengthen_bars(
    day: date, bars: Iterable[Bar], seconds: int, around_the_clock: bool
) -> List[Bar]:
    """Bars of one day joined to longer ones. They are counted from the premarket's start, from the
    opening and from the close, so that none mixes prices of two of these."""
    phases = [PREMARKET_OPEN, REGULAR_OPEN, regular_close(day)]
    starts = [eastern_instant(day, minutes) for minutes in ([0] if around_the_clock else phases)]
    groups: Dict[float, List[Bar]] = {}
    for bar in bars:
        phase = max(start for start in starts if start <= bar.start)
        start = bar.start - (bar.start - phase) % seconds
        groups.setdefault(start, []).append(bar)
    return [_join(group, start) for start, group in groups.items()]


def first_of_group(day: date, days: int) -> date:
    """The first day of the bar that a day belongs to. Weeks begin on Monday."""
    return day - timedelta(days=(day.toordinal() - 1) % days)


def join_days(bars: Dict[date, Bar], seconds: int, around_the_clock: bool) -> List[Bar]:
    """Bars of several days, each stamped like its first trading day."""
    length = seconds // DAY_SECONDS
    groups: Dict[date, List[Bar]] = {}
    for day, bar in bars.items():
        groups.setdefault(first_of_group(day, length), []).append(bar)
    joined = []
    for first, group in groups.items():
        while not (around_the_clock or is_trading_day(first)):
            first += timedelta(days=1)
        joined.append(_join(group, day_stamp(first, around_the_clock)))
    return joined


def _join(bars: List[Bar], start: float) -> Bar:
    return Bar(
        start,
        bars[0].open,
        max(bar.high for bar in bars),
        min(bar.low for bar in bars),
        bars[-1].close,
        whole(sum(bar.volume for bar in bars)),
    )
