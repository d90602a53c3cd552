"""Converts the Gateway's market data for one symbol into the app's ticks and bars."""

from __future__ import annotations

import time
from typing import Callable, Dict, Optional

from ..eastern_time import iso_time
from ..trading_calendar import market_session
from .messages import Record

# IB's tick types for the values that we use.
_FIGURES = {
    1: "bid", 2: "ask", 4: "last", 5: "lastSize", 8: "volume", 9: "previousClose",
    57: "regularPrice",
}  # fmt: skip
_LAST_TRADE_TIME = 45

# A bar arrives within 6 seconds of its first trade.
MAX_BAR_DELAY_SECONDS = 10.0


class SymbolPrices:
    """Ticks feed the server's bars until 5-second bars arrive; from then on the bars do, until IB ends
    them, which it may do without a word.

    `on_news` asks for `tick()` to be called soon: a trade arrives as several messages at once.
    """

    def __init__(
        self, symbol: str, on_news: Callable[[], None], now: Callable[[], float] = time.time
    ) -> None:
        self.symbol = symbol
        self._on_news = on_news
        self._now = now
        self._figures: Dict[str, float] = {}
        self._told_volume: Optional[float] = None
        self._traded_at: Optional[float] = None
        self._reported_at: Optional[float] = None
        # How far this computer's clock is ahead of IB's.
        self._ahead = 0.0
        self._is_new_trade = False
        self.has_bars = False
        # Set it when prices may have been missed. Of those until the next one, only the last trade is new.
        self.has_gap = False
        self._bar_due_at: Optional[float] = None

    def hear_quote(self, name: str, record: Record) -> None:
        if name == "tickText" and record["tickType"] == _LAST_TRADE_TIME:
            reported_at = float(record["value"])
            # The first report may be days old.
            if self._reported_at is not None and reported_at > self._reported_at:
                self._ahead = self._now() - reported_at
            self._reported_at = self._traded_at = reported_at
        figure = _FIGURES.get(record.get("tickType"))  # type: ignore[arg-type]
        value = record.get("price" if name == "tickPrice" else "size")
        if figure == "last":
            self._figures["lastSize"] = record["size"] or 0
        if not figure or value is None or value <= 0 or value == self._figures.get(figure):
            return
        # The first values are a snapshot; only a change to them is a new trade.
        if figure in ("last", "volume") and figure in self._figures:
            self._is_new_trade = True
        self._figures[figure] = value
        self._on_news()

    def tick(self) -> Optional[Record]:
        price, volume = self._figures.get("last"), self._figures.get("volume")
        is_new_trade, self._is_new_trade = self._is_new_trade, False
        if is_new_trade:
            self._traded_at = self._now() - self._ahead
            self._bar_due_at = self._bar_due_at or self._now() + MAX_BAR_DELAY_SECONDS
            if self._now() > self._bar_due_at:
                self.has_bars = False
        if price is None or self._traded_at is None:
            return None
        # The daily volume drops when a new day begins.
        since_last = max(0.0, volume - self._told_volume) if volume and self._told_volume else 0.0
        self._told_volume = volume
        if self.has_gap and since_last:
            self.has_gap = False
            since_last = min(since_last, self._figures["lastSize"])
        tick = {
            "type": "tick",
            "symbol": self.symbol,
            "date": iso_time(self._traded_at),
            "last_price": price,
            "volume": since_last,
            **self._quote(price),
        }
        if is_new_trade and not self.has_bars:
            # Uses the last price: the day's range would widen the bar that this tick is added to.
            tick.update(dict.fromkeys(("open", "high", "low", "close"), price), aggregateBar=True)
        return tick

    def bar(self, record: Record) -> Optional[Record]:
        """None for a bar without trades, and for the first bar, which ticks already covered."""
        had_bars, self.has_bars = self.has_bars, True
        self._bar_due_at = None
        if not had_bars or not (record["volume"] or 0) > 0:
            return None
        return {
            "type": "bar",
            "symbol": self.symbol,
            "date": iso_time(record["time"]),
            **{name: record[name] for name in ("open", "high", "low", "close", "volume")},
            **self._quote(record["close"]),
        }

    def _quote(self, price: float) -> Record:
        # The night belongs to the after-hours session before it.
        phase = {"premarket": "pre", "regular": "regular"}.get(market_session(self._now()), "post")
        quote = {
            "prevClose": self._figures.get("previousClose"),
            "bid": self._figures.get("bid"),
            "ask": self._figures.get("ask"),
            "marketHours": phase,
        }
        # A split or a dividend adjusts the previous close in the morning, but not the last trade.
        regular = self._figures.get("previousClose" if phase == "pre" else "regularPrice")
        if phase != "regular" and regular:
            change = price - regular
            quote.update(
                regularMarketPrice=regular,
                afterHoursChange=round(change, 4),
                afterHoursChangePercent=round(change / regular * 100, 4),
            )
        return {name: value for name, value in quote.items() if value is not None}
