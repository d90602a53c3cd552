"""Quotes of crypto pairs. Their day begins at midnight in New York, as on all other screens."""

from __future__ import annotations

from typing import Dict, Sequence

from ..eastern_time import eastern_date, eastern_instant
from ..trading_calendar import trades_around_the_clock
from ..yahoo_finance import Record, YahooClient, YahooError, fetch_closes, fetch_quotes


def complete_pair_quote(yahoo: YahooClient, symbol: str, quote: Record) -> Record:
    """Adds the price at midnight as the previous close, and the latest price if there is none.

    Yahoo's own day begins at midnight UTC, and its change counts over 24 hours.
    """
    try:
        points = fetch_closes(yahoo, [symbol], "5d", "5m")[symbol].points
        at, price = points[-1]
        midnight = eastern_instant(eastern_date(at))
        start = [close for time, close in points if time < midnight][-1]
    except (YahooError, LookupError):
        return {**quote, "regularMarketPreviousClose": None}
    return {"regularMarketPrice": price, **quote, "regularMarketPreviousClose": start}


def fetch_day_quotes(yahoo: YahooClient, symbols: Sequence[str]) -> Dict[str, Record]:
    quotes = fetch_quotes(yahoo, symbols)
    for symbol in filter(trades_around_the_clock, list(quotes)):
        quotes[symbol] = complete_pair_quote(yahoo, symbol, quotes[symbol])
    return quotes
