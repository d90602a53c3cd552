"""When a strategy decides. A backtest and the live runner both ask here."""

from __future__ import annotations

import re
from datetime import date, datetime, timedelta
from typing import Any, Dict, Optional, Tuple

from ..bars import bar_end, bar_seconds
from ..eastern_time import DAY_SECONDS, eastern_clock, eastern_date, eastern_instant
from ..trading_calendar import (
    EXTENDED_CLOSE,
    REGULAR_CLOSE,
    next_trading_day,
    regular_close,
    trades_around_the_clock,
)

# How long the user has to send an exit before the session ends.
MIN_SECONDS_BEFORE_END = 5 * 60


def bar_instant(date: str) -> float:
    return datetime.fromisoformat(date.replace("Z", "+00:00")).timestamp()


def _clock_minutes(text: Any) -> Optional[int]:
    match = re.match(r"\s*([01]?\d|2[0-3]):([0-5]\d)", str(text))
    return int(match[1]) * 60 + int(match[2]) if match else None


class Schedule:
    def __init__(self, symbol: str, bar_size: str, params: Dict[str, Any]) -> None:
        self._seconds = bar_seconds(bar_size)
        self._is_pair = trades_around_the_clock(symbol)
        self._start = _clock_minutes(params.get("session_start")) or 0
        self._end = _clock_minutes(params.get("session_end"))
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
        if self._end is None:
            return minutes >= self._start
        end = self._session_end(clock.date())
        if self._start <= self._end:
            return self._start <= minutes <= end
        # The session spans midnight.
        return minutes >= self._start or minutes <= end

    def params_at(self, bar: Dict[str, Any]) -> Dict[str, Any]:
        """Returns the parameters by which a strategy knows the end of the bar's session."""
        if self.fills_at_next_open:
            return {"near_close": False}
        start = bar_instant(bar["date"])
        day = eastern_date(start)
        end = self._session_end(day)
        session_end = eastern_instant(day, end)
        if self._start > end and session_end <= start:
            session_end = eastern_instant(day + timedelta(days=1), end)
        next_decision = bar_end(self._end_of(bar), self._seconds, self._is_pair)
        return {
            "session_end": f"{end // 60:02d}:{end % 60:02d}",
            "near_close": next_decision > session_end - MIN_SECONDS_BEFORE_END,
        }

    def _session_end(self, day: date) -> int:
        """Minutes after midnight. A session that ends with the regular one also does on half days."""
        if self._is_pair:
            return 24 * 60 - 1 if self._end is None else self._end
        end = REGULAR_CLOSE if self._end is None else self._end
        return min(end, regular_close(day) if end <= REGULAR_CLOSE else EXTENDED_CLOSE)

    def live_span(self, bar: Dict[str, Any], max_age: float) -> Tuple[float, float]:
        """When a live decision on a closed bar can be made, and until when it is worth an entry: on an
        intraday one for `max_age` seconds, on a daily one during the next trading day.
        """
        end = self._end_of(bar)
        if not self.fills_at_next_open:
            return end, end + max_age
        if self._is_pair:
            return end, end + DAY_SECONDS
        day = next_trading_day(eastern_date(end) + timedelta(days=1))
        return eastern_instant(day), eastern_instant(day + timedelta(days=1))

    def _end_of(self, bar: Dict[str, Any]) -> float:
        return bar_end(bar_instant(bar["date"]), self._seconds, self._is_pair)
