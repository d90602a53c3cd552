"""The market's clock. Windows has no time-zone tables for Python, so the few rules stand here."""

from __future__ import annotations

from datetime import date, datetime, timedelta, timezone
from functools import lru_cache
from typing import Tuple

EPOCH = date(1970, 1, 1)
DAY_SECONDS = 86_400
_HOUR = 3_600

# From this year on, summer time runs from a Sunday on or after the first date to one on or after
# the second.
_SUMMERS = (
    (2007, (3, 8), (11, 1)),
    (1987, (4, 1), (10, 25)),
    (1967, (4, 24), (10, 25)),
)


def _sunday_from(day: date) -> date:
    return day + timedelta(days=6 - day.weekday())


@lru_cache(maxsize=None)
def _summer(year: int) -> Tuple[int, int]:
    """Both changes, in epoch seconds. The clocks show 2 at each: 7:00 UTC, then 6:00 UTC."""
    for since, (start_month, start_day), (end_month, end_day) in _SUMMERS:
        if year >= since:
            start = _sunday_from(date(year, start_month, start_day))
            end = _sunday_from(date(year, end_month, end_day))
            return _midnight(start) + 7 * _HOUR, _midnight(end) + 6 * _HOUR
    return 0, 0


def _midnight(day: date) -> int:
    return (day - EPOCH).days * DAY_SECONDS


def _offset(instant: int) -> int:
    start, end = _summer((EPOCH + timedelta(seconds=instant)).year)
    return -4 * _HOUR if start <= instant < end else -5 * _HOUR


def eastern_date(instant: float) -> date:
    seconds = int(instant)
    return EPOCH + timedelta(days=(seconds + _offset(seconds)) // DAY_SECONDS)


def eastern_clock(instant: float) -> datetime:
    """Date and time as the market's clock shows them; without a zone."""
    seconds = int(instant)
    return datetime(1970, 1, 1) + timedelta(seconds=seconds + _offset(seconds))


def eastern_instant(day: date, minutes: int = 0) -> int:
    """Epoch seconds at so many minutes by the clock after a day's midnight."""
    wall_clock = _midnight(day) + minutes * 60
    return wall_clock - _offset(wall_clock + 5 * _HOUR)


def iso_time(instant: float) -> str:
    """ISO 8601 UTC with milliseconds, as the server writes times."""
    moment = datetime.fromtimestamp(instant, timezone.utc)
    return f"{moment:%Y-%m-%dT%H:%M:%S}.{moment.microsecond // 1000:03d}Z"
