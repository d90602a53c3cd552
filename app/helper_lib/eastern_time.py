"""Eastern Time. Python on Windows has no time-zone database, so the DST rules are defined here."""

from __future__ import annotations

from datetime import date, datetime, timedelta, timezone
from functools import lru_cache
from typing import Tuple

EPOCH = date(1970, 1, 1)
DAY_SECONDS = 86_400
_HOUR = 3_600

# DST rules: from the given year on, it starts on the first Sunday on or after the first date, and
# ends likewise by the second.
_SUMMERS = (
    (2007, (3, 8), (11, 1)),
    (1987, (4, 1), (10, 25)),
    (1967, (4, 24), (10, 25)),
)


def weekday_from(day: date, weekday: int) -> date:
    """The first such weekday on or after a day; 0 is Monday."""
    return day + timedelta(days=(weekday - day.weekday()) % 7)


@lru_cache(maxsize=None)
def _summer(year: int) -> Tuple[int, int]:
    """Returns the start and end of DST in epoch seconds: 2:00 local, so 7:00 and 6:00 UTC."""
    for since, (start_month, start_day), (end_month, end_day) in _SUMMERS:
        if year >= since:
            start = weekday_from(date(year, start_month, start_day), 6)
            end = weekday_from(date(year, end_month, end_day), 6)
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
    """Returns the ET wall-clock time as a naive datetime."""
    seconds = int(instant)
    return datetime(1970, 1, 1) + timedelta(seconds=seconds + _offset(seconds))


def eastern_instant(day: date, minutes: int = 0) -> int:
    """Returns the epoch seconds of an ET wall-clock time, given in minutes after midnight."""
    wall_clock = _midnight(day) + minutes * 60
    return wall_clock - _offset(wall_clock + 5 * _HOUR)


def iso_time(instant: float) -> str:
    """ISO 8601 UTC with milliseconds, as the server writes times."""
    moment = datetime.fromtimestamp(instant, timezone.utc)
    return f"{moment:%Y-%m-%dT%H:%M:%S}.{moment.microsecond // 1000:03d}Z"
