"""Follows one symbol's live prices, and writes them as the lines of `stream_realtime_bars_multi.py`."""

from __future__ import annotations

import asyncio
from typing import Callable, Optional

from ..json_lines import write_line
from .client import IbClient, stock
from .errors import BARS_ENDED, TOO_MANY_SYMBOLS, is_notice
from .live_prices import SymbolPrices
from .messages import Record

# The messages of one trade arrive within this time, and are merged into one tick.
GATHER_SECONDS = 0.05
# How long a symbol may be silent after it was subscribed, or after IB has named a reason.
MAX_SILENCE_SECONDS = 4.0
# Prices that were on their way before that reason arrive within this time.
LAG_SECONDS = 1.0


class Subscription:
    """One symbol on one connection. `on_bars_wanted` fires when its quotes begin, and when its bars have
    ended; `on_full` when IB accepts no more symbols.
    """

    def __init__(
        self,
        symbol: str,
        client: IbClient,
        on_bars_wanted: Callable[[Subscription], None],
        on_full: Callable[[Subscription], None],
    ) -> None:
        self.symbol = symbol
        self._client = client
        self._prices = SymbolPrices(symbol, self._tick_soon)
        self._on_bars_wanted = on_bars_wanted
        # Where none have come, as after a refusal, ticks go on feeding the server's bars.
        self._may_want_bars = True
        self._on_full: Optional[Callable[[Subscription], None]] = on_full
        self._notice = "IB Gateway sends no price."
        self._is_confirmed = False
        self._is_ticking = False
        self._ticked_at = 0.0
        self._quotes: Optional[int] = None
        self._bars: Optional[int] = None

    async def start(self) -> None:
        self._quotes = await self._client.follow_quotes(stock(self.symbol), self._handle_quote)
        self._expect_price(0)

    async def start_bars(self) -> None:
        await self.stop_bars()
        self._bars = await self._client.follow_bars(stock(self.symbol), self._handle_bar)

    async def stop(self) -> None:
        quotes, self._quotes = self._quotes, None
        if quotes is not None:
            await self._client.stop_stream("cancelQuotes", quotes)
        await self.stop_bars()

    async def stop_bars(self) -> None:
        bars, self._bars = self._bars, None
        self._prices.has_bars = False
        if bars is not None:
            await self._client.stop_stream("cancelRealtimeBars", bars)

    def doubt(self, reason: str) -> None:
        self._notice = reason
        # IB may notice a break late, as after system sleep, and end it at once.
        self._prices.has_gap = True
        self._expect_price(LAG_SECONDS)

    def _expect_price(self, lag: float) -> None:
        """Reports the symbol as stalled if none arrives soon."""
        loop = asyncio.get_running_loop()
        since = loop.time() + lag

        def check() -> None:
            is_followed = self._quotes is not None and not self._client.ended
            if is_followed and self._ticked_at < since:
                self._prices.has_bars = False
                self._prices.has_gap = True
                write_line({"type": "stalled", "symbol": self.symbol, "message": self._notice})

        loop.call_later(MAX_SILENCE_SECONDS, check)

    def _handle_quote(self, name: str, record: Record) -> None:
        if name == "error":
            if record["code"] == TOO_MANY_SYMBOLS and self._on_full:
                on_full, self._on_full = self._on_full, None
                on_full(self)
            elif is_notice(record["code"], record["message"]):
                self._notice = record["message"]
            else:
                self._quotes = None
                message = f"{record['message']} (error {record['code']})"
                write_line({"type": "error", "symbol": self.symbol, "message": message})
            return
        if not self._is_confirmed:
            self._is_confirmed = True
            write_line({"type": "subscribed", "symbol": self.symbol})
        self._prices.hear_quote(name, record)

    def _handle_bar(self, name: str, record: Record) -> None:
        if name == "realtimeBar":
            self._may_want_bars = True
            bar = self._prices.bar(record)
            if bar:
                write_line(bar)
        elif record["code"] == BARS_ENDED:
            self._may_want_bars = True
            self._prices.has_bars = False

    def _tick_soon(self) -> None:
        if not self._is_ticking:
            self._is_ticking = True
            asyncio.get_running_loop().call_later(GATHER_SECONDS, self._tick)

    def _tick(self) -> None:
        self._is_ticking = False
        tick = self._prices.tick()
        if tick:
            self._ticked_at = asyncio.get_running_loop().time()
            write_line(tick)
        if self._may_want_bars and not self._prices.has_bars:
            self._may_want_bars = False
            self._on_bars_wanted(self)
