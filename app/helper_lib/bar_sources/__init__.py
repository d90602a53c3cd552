"""Where bars come from. Each source knows its own limits; who asks needn't."""

from __future__ import annotations

import os
from datetime import date
from typing import List, NamedTuple, Optional, Protocol

from ..bars import Bar


class SourceError(Exception):
    """Why a source gave no bars, for the user to read."""


class Wanted(NamedTuple):
    """Bars of one symbol, of a size that the source has itself."""

    symbol: str
    seconds: int
    extended: bool
    around_the_clock: bool


class BarSource(Protocol):
    # As the user knows it.
    label: str
    # Names what the cache holds of it: settings that change the prices are part of the name.
    cache_name: str
    # It knows no bids, asks or midpoints.
    only_trades: bool

    def own_size(self, seconds: int) -> Optional[int]:
        """The longest bars that the wanted ones can be made of, or none."""

    def days_kept(self, seconds: int) -> Optional[int]:
        """How many days back, today included, such bars can be had. None: without limit."""

    def days_at_once(self, wanted: Wanted) -> int:
        """How many days one call may cover."""

    def fetch(self, wanted: Wanted, first: date, last: date) -> List[Bar]:
        """The bars of these days in any order, perhaps with some beyond. Raises SourceError."""

    def close(self) -> None: ...


def longest_divisor(sizes: List[int], seconds: int) -> Optional[int]:
    """The longest of these sizes, given from long to short, that fits evenly into the length."""
    return next((size for size in sizes if seconds % size == 0), None)


def open_source(
    provider: str, what_to_show: str, host: str, port: int, client_id: int
) -> BarSource:
    # Each one is loaded only when it is used: bars from the cache shouldn't wait for it.
    if provider == "yf":
        from .yahoo import YahooSource

        return YahooSource(os.environ.get("YAHOO_FINANCE_CHART_BASE"))
    if provider == "alpaca":
        from .alpaca import AlpacaSource

        return AlpacaSource(os.environ)
    from .interactive_brokers import IbSource

    return IbSource(host, port, client_id, what_to_show)
