"""When a strategy decides. A backtest and the live runner both ask here."""

from __future__ import annotations

import re
from datetime import datetime, timedelta
from typing import Any, Dict

from ..bars import bar_end, bar_seconds
from ..eastern_time import DAY_SECONDS, eastern_clock, eastern_date
from ..trading_calendar import next_trading_day, trades_around_the_clock


def bar_instant(date: str) -> float:
    return datetime.fromisoformat(date.replace("Z", "+00:00")).timestamp()


def _clock_minutes(text: Any, fallback: int) -> int:
    match = re.match(r"\s*([01]?\d|2[0-3]):([0-5]\d)", str(text))
    return int(match[1]) * 60 + int(match[2]) if match else fallback


class Schedule:
    def __init__(self, symbol: str, bar_size: str, params: Dict[str, Any]) -> None:
        self._seconds = bar_seconds(bar_size)
        self._is_pair = trades_around_the_clock(symbol)
        self._start = _clock_minutes(params.get("session_start"), 0)
        self._end = _clock_minutes(params.get("session_end"), 24 * 60)
        # A daily bar is complete at the close, so its orders fill at the next open.
        self.fills_at_next_open = self._seconds >= DAY_SECONDS

    @property
    def results_a_year(self) -> float:
        """How many daily results a year has, or results of a longer bar."""
        days = max(1, self._seconds // DAY_SECONDS)
        return 252 if days == 1 and not self._is_pair else 365 / days

    def decides_on(self, bar: Dict[str, Any]) -> bool:
        """Whether a bar ends within the session, both ends included. Daily bars always count."""
        if self.fills_at_next_open:
            return True
        clock = eastern_clock(self._end_of(bar))
        minutes = clock.hour * 60 + clock.minute
        if self._start <= self._end:
            return self._start <= minutes <= self._end
        # The session spans midnight.
        return minutes >= self._start or minutes <= self._end

    def is_due(self, bar: Dict[str, Any], now: float, max_age: float) -> bool:
        """Whether the newest closed bar is still worth a live decision. An intraday one is for
        `max_age` seconds, a daily one on the next trading day.
        """
        end = self._end_of(bar)
        if not self.fills_at_next_open:
            return now - end <= max_age and self.decides_on(bar)
        if self._is_pair:
            return now - end < DAY_SECONDS
        return eastern_date(now) == next_trading_day(eastern_date(end) + timedelta(days=1))

    def _end_of(self, bar: Dict[str, Any]) -> float:
        return bar_end(bar_instant(bar["date"]), self._seconds, self._is_pair)
