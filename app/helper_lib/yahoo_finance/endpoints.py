"""One function per service. A reply without its envelope is a failure, never "no results"."""

from __future__ import annotations

import time
from typing import Any, Dict, Iterator, List, NamedTuple, Optional, Sequence, Tuple, Union
from urllib.parse import quote

from ..bars import Bar, make_bar
from ..eastern_time import DAY_SECONDS
from ..yahoo_quotes import yahoo_id
from .client import YahooClient, unreadable
from .values import Record, dig, number, positive, records

MAX_QUOTE_BATCH = 50
MAX_SPARK_BATCH = 20
MAX_SCREENER_ROWS = 250


class Closes(NamedTuple):
    # The close before the whole range, not yesterday's.
    before_range: Optional[float]
    # Epoch seconds and close, oldest first.
    points: List[Tuple[float, float]]


def _list_at(reply: Record, *path: Union[str, int]) -> List[Record]:
    found = dig(reply, *path)
    if not isinstance(found, list):
        raise unreadable()
    return records(found)


def _first_at(reply: Record, *path: Union[str, int]) -> Record:
    found = _list_at(reply, *path)
    if not found:
        raise unreadable()
    return found[0]


def _batches(symbols: Sequence[str], size: int) -> Iterator[Sequence[str]]:
    return (symbols[start : start + size] for start in range(0, len(symbols), size))


def _in_path(symbol: str) -> str:
    return quote(yahoo_id(symbol), safe="")


def _columns(chart: Any, *names: str) -> Iterator[Tuple[Any, ...]]:
    """Rows of time and the named columns. Without trades Yahoo leaves the lists out."""
    columns = [dig(chart, "timestamp")] + [dig(chart, "indicators", "quote", 0, n) for n in names]
    return zip(*(column if isinstance(column, list) else [] for column in columns))


def fetch_quotes(yahoo: YahooClient, symbols: Sequence[str]) -> Dict[str, Record]:
    """By symbol as it was asked for (BRK.B, not BRK-B). Unknown symbols are left out."""
    quotes: Dict[str, Record] = {}
    for batch in _batches(symbols, MAX_QUOTE_BATCH):
        query = {"symbols": ",".join(map(yahoo_id, batch)), "formatted": "false"}
        reply = yahoo.get_with_crumb("/v7/finance/quote", query)
        found = {str(row.get("symbol")): row for row in _list_at(reply, "quoteResponse", "result")}
        for symbol in batch:
            if yahoo_id(symbol) in found:
                quotes[symbol] = {**found[yahoo_id(symbol)], "symbol": symbol}
    return quotes


def fetch_screener(yahoo: YahooClient, screener_id: str, count: int) -> List[Record]:
    """The whole quotes of one of Yahoo's predefined screeners."""
    query = {"scrIds": screener_id, "count": min(count, MAX_SCREENER_ROWS), "formatted": "false"}
    reply = yahoo.get("/v1/finance/screener/predefined/saved", query)
    return _list_at(reply, "finance", "result", 0, "quotes")


def fetch_largest_stocks(yahoo: YahooClient, count: int) -> List[Record]:
    """Quotes of the largest stocks on the NYSE and Nasdaq, by market cap."""
    exchanges = [{"operator": "eq", "operands": ["exchange", name]} for name in ("NYQ", "NMS")]
    conditions = [
        {"operator": "eq", "operands": ["region", "us"]},
        {"operator": "or", "operands": exchanges},
        {"operator": "gt", "operands": ["intradaymarketcap", 2_000_000_000]},
    ]
    quotes: List[Record] = []
    for offset in range(0, count, MAX_SCREENER_ROWS):
        body = {
            "offset": offset,
            "size": min(MAX_SCREENER_ROWS, count - offset),
            "sortField": "intradaymarketcap",
            "sortType": "DESC",
            "quoteType": "EQUITY",
            "query": {"operator": "AND", "operands": conditions},
        }
        reply = yahoo.get_with_crumb("/v1/finance/screener", {"formatted": "false"}, body)
        page = _list_at(reply, "finance", "result", 0, "quotes")
        quotes += page
        if len(page) < MAX_SCREENER_ROWS:
            break
    return quotes


def fetch_bars(yahoo: YahooClient, symbol: str, span: str, interval: str) -> List[Bar]:
    """Regular-session bars, oldest first; `span` and `interval` as in "6mo" and "1d"."""
    query = {"range": span, "interval": interval, "includePrePost": "false"}
    reply = yahoo.get(f"/v8/finance/chart/{_in_path(symbol)}", query)
    rows = _columns(_first_at(reply, "chart", "result"), "open", "high", "low", "close", "volume")
    bars = (make_bar(*row) for row in rows if number(row[0]) is not None)
    return [bar for bar in bars if bar]


def fetch_closes(
    yahoo: YahooClient, symbols: Sequence[str], span: str, interval: str
) -> Dict[str, Closes]:
    """Closes alone, of many symbols at once. Needs no crumb."""
    closes: Dict[str, Closes] = {}
    for batch in _batches(symbols, MAX_SPARK_BATCH):
        query = {"symbols": ",".join(batch), "range": span, "interval": interval}
        for entry in _list_at(yahoo.get("/v7/finance/spark", query), "spark", "result"):
            chart = dig(entry, "response", 0)
            closes[str(entry.get("symbol"))] = Closes(
                positive(dig(chart, "meta", "chartPreviousClose")),
                [(at, c) for at, c in _columns(chart, "close") if positive(at) and positive(c)],
            )
    return closes


def search(yahoo: YahooClient, symbol: str, news_count: int) -> Tuple[Record, List[Record]]:
    """The symbol's listing with sector and industry (empty when there is none), and its news."""
    query = {"q": yahoo_id(symbol), "quotesCount": 5, "newsCount": news_count}
    reply = yahoo.get("/v1/finance/search", query)
    # The best hit may be another company.
    own = [row for row in _list_at(reply, "quotes") if row.get("symbol") == yahoo_id(symbol)]
    return (own[0] if own else {}), records(reply.get("news"))


def fetch_summary(yahoo: YahooClient, symbol: str, modules: Sequence[str]) -> Record:
    """Modules that don't apply are left out. Raises `NotFound` when none does."""
    query = {"modules": ",".join(modules), "formatted": "false"}
    reply = yahoo.get_with_crumb(f"/v10/finance/quoteSummary/{_in_path(symbol)}", query)
    return _first_at(reply, "quoteSummary", "result")


def fetch_peg_ratio(yahoo: YahooClient, symbol: str) -> Optional[float]:
    now = int(time.time())
    query = {"type": "trailingPegRatio", "period1": now - 180 * DAY_SECONDS, "period2": now}
    path = f"/ws/fundamentals-timeseries/v1/finance/timeseries/{_in_path(symbol)}"
    series = _list_at(yahoo.get(path, query), "timeseries", "result")
    return number(dig(records(dig(series, 0, "trailingPegRatio")), -1, "reportedValue"))
