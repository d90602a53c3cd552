"""The days and hours of the US stock market, matching the server's calendar."""

from __future__ import annotations

import re
from datetime import date, timedelta
from functools import lru_cache
from typing import FrozenSet, Iterator, Tuple

from .eastern_time import eastern_date, eastern_instant, weekday_from

# Minutes after midnight in Eastern Time.
PREMARKET_OPEN = 4 * 60
REGULAR_OPEN = 9 * 60 + 30
REGULAR_CLOSE = 16 * 60
EARLY_CLOSE = 13 * 60
EXTENDED_CLOSE = 20 * 60

CRYPTO_PAIR = r"[A-Z0-9]+-(USD|USDT|USDC|BTC|ETH|EUR|GBP|JPY)"

MONDAY, THURSDAY, SATURDAY, SUNDAY = 0, 3, 5, 6


def _observed(day: date) -> date:
    """A Saturday holiday is observed on Friday, a Sunday one on Monday."""
    return day + timedelta(days={SATURDAY: -1, SUNDAY: 1}.get(day.weekday(), 0))


def _easter_sunday(year: int) -> date:
    """By the anonymous Gregorian algorithm."""
    moon_year, century, year_of_century = year % 19, year // 100, year % 100
    correction = (century - (century + 8) // 25 + 1) // 3
    epact = (19 * moon_year + century - century // 4 - correction + 15) % 30
    to_sunday = (
        32 + 2 * (century % 4) + 2 * (year_of_century // 4) - epact - year_of_century % 4
    ) % 7
    late_moon = (moon_year + 11 * epact + 22 * to_sunday) // 451
    return date(year, 3, 22) + timedelta(days=epact + to_sunday - 7 * late_moon)


def _thanksgiving(year: int) -> date:
    return weekday_from(date(year, 11, 22), THURSDAY)


@lru_cache(maxsize=None)
def holidays(year: int) -> FrozenSet[date]:
    days = {
        _observed(date(year, 1, 1)),
        weekday_from(date(year, 1, 15), MONDAY),
        weekday_from(date(year, 2, 15), MONDAY),
        _easter_sunday(year) - timedelta(days=2),
        weekday_from(date(year, 5, 25), MONDAY),
        _observed(date(year, 7, 4)),
        weekday_from(date(year, 9, 1), MONDAY),
        _thanksgiving(year),
        _observed(date(year, 12, 25)),
    }
    if year >= 2022:
        days.add(_observed(date(year, 6, 19)))
    if year == 2025:
        days.add(date(2025, 1, 9))  # National Day of Mourning
    return frozenset(days)


def trades_around_the_clock(symbol: str) -> bool:
    return re.fullmatch(CRYPTO_PAIR, symbol.strip().upper()) is not None


def is_trading_day(day: date) -> bool:
    return day.weekday() < SATURDAY and day not in holidays(day.year)


def regular_close(day: date) -> int:
    """Minutes after midnight. Three days a year end early."""
    early_days = {
        _thanksgiving(day.year) + timedelta(days=1),
        date(day.year, 7, 3),
        date(day.year, 12, 24),
    }
    return EARLY_CLOSE if day in early_days else REGULAR_CLOSE


def next_trading_day(day: date) -> date:
    """The day itself if the market opens on it."""
    return day if is_trading_day(day) else next_trading_day(day + timedelta(days=1))


def days_between(first: date, last: date) -> Iterator[date]:
    for offset in range((last - first).days + 1):
        yield first + timedelta(days=offset)


def session(day: date, extended: bool, around_the_clock: bool) -> Tuple[int, int]:
    """Start and end of a day's trading in epoch seconds."""
    if around_the_clock:
        return eastern_instant(day), eastern_instant(day + timedelta(days=1))
    if extended:
        return eastern_instant(day, PREMARKET_OPEN), eastern_instant(day, EXTENDED_CLOSE)
    return eastern_instant(day, REGULAR_OPEN), eastern_instant(day, regular_close(day))


def market_session(now: float) -> str:
    day = eastern_date(now)
    first, last = session(day, extended=True, around_the_clock=False)
    if not is_trading_day(day) or not first <= now < last:
        return "closed"
    opens, closes = session(day, extended=False, around_the_clock=False)
    return "premarket" if now < opens else "regular" if now < closes else "afterhours"
