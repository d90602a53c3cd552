"""Collects the days of a request: from the cache if present, otherwise from the source."""

from __future__ import annotations

import time
from datetime import date, timedelta
from typing import Dict, Iterator, List, Optional

from .bar_cache import BarCache, CachedDay, Series
from .bar_sources import BarSource, SourceError, Wanted
from .bars import Bar, lengthen_bars, read_bars, write_bars
from .eastern_time import DAY_SECONDS, eastern_date
from .trading_calendar import days_between, is_trading_day, session

# Late trades are still added after the end of a day.
SETTLED_SECONDS = 3600
# How long an empty day stays cached: the source may only have had a gap.
EMPTY_DAY_SECONDS = DAY_SECONDS
# The server kills the process after 5 minutes, and the last request may take two of them.
MAX_WORK_SECONDS = 180
# A cached close that has changed by more than this factor means a split, not a correction.
SPLIT_FROM = 1.1


class BarHistory:
    """The days from `first` to `last`, grouped by outcome."""

    def __init__(
        self,
        source: BarSource,
        cache: BarCache,
        wanted: Wanted,
        first: date,
        last: date,
        refresh: bool = False,
        now: Optional[float] = None,
    ) -> None:
        self._source = source
        self._cache = cache
        self._wanted = wanted
        self._now = time.time() if now is None else now
        self._series = Series(source.cache_name, wanted.symbol, wanted.seconds, wanted.extended)
        self._stop_at = time.monotonic() + MAX_WORK_SECONDS

        days = list(days_between(first, last))
        self.requested = [day for day in days if self._has_begun(day)]
        # Days without a session, or whose session hasn't started yet.
        self.skipped = sorted(set(days).difference(self.requested))
        requested = set(self.requested)
        kept = source.days_kept(wanted.seconds)
        reach = first if kept is None else eastern_date(self._now) - timedelta(days=kept - 1)
        self.cached = {
            day: held
            for day, held in cache.read(self._series, first, last).items()
            # Days that the source no longer has come from the cache even on a refresh.
            if day in requested and self._is_good(held) and not (refresh and day >= reach)
        }
        self.fetched: Dict[date, CachedDay] = {}
        # The error that stopped fetching.
        self.failure: Optional[str] = None
        try:
            self._fill([day for day in self.requested if day >= reach])
        except SourceError as problem:
            self.failure = str(problem)
        lacking = requested.difference(self.cached, self.fetched)
        # Older than the source's history for this bar size.
        self.out_of_reach = sorted(day for day in lacking if day < reach)
        self.unresolved = sorted(day for day in lacking if day >= reach)

    @property
    def days(self) -> Dict[date, bytes]:
        """The bars of each day that has any, in order."""
        known = {**self.cached, **self.fetched}
        return {day: known[day].bars for day in sorted(known) if known[day].bars}

    def _has_begun(self, day: date) -> bool:
        around_the_clock = self._wanted.around_the_clock
        if not (around_the_clock or is_trading_day(day)):
            return False
        return session(day, self._wanted.extended, around_the_clock)[0] <= self._now

    def _is_settled(self, day: date) -> bool:
        with_evening = self._wanted.extended or self._wanted.seconds >= DAY_SECONDS
        end = session(day, with_evening, self._wanted.around_the_clock)[1]
        return end + SETTLED_SECONDS <= self._now

    def _is_good(self, day: CachedDay) -> bool:
        return bool(day.bars) or self._now - day.fetched_at < EMPTY_DAY_SECONDS

    def _fill(self, days: List[date]) -> None:
        """Fetches the missing days, newest first. A failure leaves the rest unfetched."""
        missing = [day for day in days if day not in self.cached and day not in self.fetched]
        witness = self._find_witness(days, missing)
        for span in self._spans(days, [*missing, *witness]):
            if time.monotonic() > self._stop_at:
                raise SourceError(f"{self._source.label} is slow. Ask again for the missing days.")
            answered = self._fetch(span)
            if any(
                day in answered and _was_split(self.cached[day], answered[day]) for day in witness
            ):
                self._cache.forget(self._series)
                self.cached.clear()
                self._keep({**self.fetched, **answered})
                return self._fill(days)
            self._keep(answered)

    def _find_witness(self, days: List[date], missing: List[date]) -> List[date]:
        """Returns a day that was cached before today, if any. Refetching it with the missing days
        reveals whether prices were since adjusted for a split. Skipped for sub-minute bars, which
        would take too many requests.
        """
        if not missing or self._wanted.seconds < 60:
            return []
        today = eastern_date(self._now)
        old = [
            day
            for day in days
            if day in self.cached
            and self.cached[day].bars
            and eastern_date(self.cached[day].fetched_at) < today
        ]
        # The nearest one needs no extra request.
        return sorted(old, key=lambda day: abs(day - missing[-1]))[:1]

    def _spans(self, days: List[date], wanted: List[date]) -> Iterator[List[date]]:
        """Yields runs of consecutive days, each within the source's limit per request."""
        place = {day: index for index, day in enumerate(days)}
        longest = self._source.days_at_once(self._wanted)
        span: List[date] = []
        for day in sorted(wanted, reverse=True):
            if span and (place[span[0]] - place[day] > 1 or (span[-1] - day).days >= longest):
                yield span
                span = []
            span.insert(0, day)
        if span:
            yield span

    def _fetch(self, span: List[date]) -> Dict[date, CachedDay]:
        bars: Dict[date, List[Bar]] = {day: [] for day in span}
        for bar in sorted(self._source.fetch(self._wanted, span[0], span[-1])):
            day = eastern_date(bar.start)
            if day in bars:
                bars[day].append(bar)
        return {day: CachedDay(int(self._now), self._write(day, bars[day])) for day in span}

    def _write(self, day: date, bars: List[Bar]) -> bytes:
        _, seconds, extended, around_the_clock = self._wanted
        if seconds < DAY_SECONDS:
            start, end = session(day, extended, around_the_clock)
            within = [bar for bar in bars if start <= bar.start < end]
            # The candle that is still open may carry the time of its last trade.
            bars = lengthen_bars(day, within, seconds, around_the_clock)
        return write_bars(bars)

    def _keep(self, answered: Dict[date, CachedDay]) -> None:
        self.fetched.update(answered)
        # A response without any bars may come from a failing source.
        is_known = any(day.bars for day in (*self.cached.values(), *self.fetched.values()))
        lasting = {
            day: one
            for day, one in answered.items()
            if self._is_settled(day) and (one.bars or is_known)
        }
        if lasting:
            self._cache.write(self._series, lasting)


def _was_split(before: CachedDay, now: CachedDay) -> bool:
    if not now.bars:
        return False
    moved = read_bars(now.bars)[-1].close / read_bars(before.bars)[-1].close
    return not 1 / SPLIT_FROM < moved < SPLIT_FROM
