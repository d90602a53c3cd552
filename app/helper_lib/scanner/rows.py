"""Builds a scanner row in steps: from its quote, then its bars, then its profile and news."""

from __future__ import annotations

from typing import List, Optional

from ..bars import Bar, join_bars
from ..eastern_time import DAY_SECONDS, iso_time
from ..yahoo_finance import (
    NotFound,
    Record,
    YahooClient,
    fetch_bars,
    number,
    positive,
    rounded,
    search,
    text,
)
from .indicators import compute_indicators, compute_vwap, percent_change
from .scoring import rate
from .usual_volume import usual_share

NEWS_COUNT = 8
NEW_YORK = "America/New_York"
# Less may be two days' change, since Yahoo loses single days.
SPLIT_FROM = 1.4
# Times in seconds reach it in the year 5138. Later ones are in milliseconds, and can't be formatted.
MAX_TIME = 1e11
CAP_UNITS = ((1e12, "T"), (1e9, "B"), (1e6, "M"))


def _format_cap(cap: float) -> str:
    for size, unit in CAP_UNITS:
        if round(cap / size, 2) >= 1:
            return f"${cap / size:.2f}{unit}"
    return f"${cap:,.0f}"


def _volume_ratio(
    quote: Record, volume: Optional[float], average: Optional[float], priced_at: Optional[float]
) -> Optional[float]:
    if volume is None or not average:
        return None
    in_new_york = quote.get("exchangeTimezoneName", NEW_YORK) == NEW_YORK
    share = usual_share(priced_at) if in_new_york and priced_at else 1
    return round(volume / (average * share), 2)


def read_quote(quote: Record) -> Optional[Record]:
    """The figures of the latest regular session, or None without a symbol and a price."""
    symbol, price = text(quote.get("symbol")), positive(quote.get("regularMarketPrice"))
    if not symbol or not price:
        return None
    previous = positive(quote.get("regularMarketPreviousClose"))
    volume = number(quote.get("regularMarketVolume"))
    average = positive(quote.get("averageDailyVolume3Month"))
    priced_at = positive(quote.get("regularMarketTime"))
    high, low = positive(quote.get("fiftyTwoWeekHigh")), positive(quote.get("fiftyTwoWeekLow"))
    cap = positive(quote.get("marketCap"))
    return {
        "symbol": symbol,
        "name": text(quote.get("longName")) or text(quote.get("shortName")) or symbol,
        "sector": "N/A",
        "industry": None,
        "quoteType": text(quote.get("quoteType")),
        "price": price,
        "previousClose": previous,
        "change": previous and round(price - previous, 4),
        "changePercent": percent_change(price, previous),
        "volume": volume,
        "avgVolume": average,
        "volumeRatio": _volume_ratio(quote, volume, average, priced_at),
        "marketCap": cap,
        "marketCapFormatted": cap and _format_cap(cap),
        "fiftyTwoWeekHigh": high,
        "fiftyTwoWeekLow": low,
        "distanceFromHigh": percent_change(price, high),
        "distanceFromLow": percent_change(price, low),
        "dayHigh": positive(quote.get("regularMarketDayHigh")),
        "dayLow": positive(quote.get("regularMarketDayLow")),
        "timestamp": priced_at and iso_time(priced_at),
    }


def _fetch_bars_if_any(yahoo: YahooClient, symbol: str, span: str, interval: str) -> List[Bar]:
    try:
        return fetch_bars(yahoo, symbol, span, interval)
    except NotFound:
        return []


def add_indicators(yahoo: YahooClient, row: Record) -> None:
    """Also rates the row. Without a history on its price's scale it has no indicators."""
    bars = _fetch_bars_if_any(yahoo, row["symbol"], "6mo", "1d")
    # The current session can come twice, the second time as the latest trade.
    if len(bars) > 1 and bars[-1].start // DAY_SECONDS == bars[-2].start // DAY_SECONDS:
        bars[-2:] = [join_bars(bars[-2:], bars[-2].start)]
    # On a split's first day, Yahoo may rescale the bars hours after the quote.
    before = bars[-2].close if len(bars) > 1 else None
    factor = row["previousClose"] / before if before and row["previousClose"] else 1
    if not 1 / SPLIT_FROM < factor < SPLIT_FROM:
        bars = []
    row["indicators"] = compute_indicators(bars)
    row.update(rate(row))


def _read_news(item: Record) -> Optional[Record]:
    title, link = text(item.get("title")), text(item.get("link"))
    if not title or not link or not link.startswith(("https://", "http://")):
        return None
    published = positive(item.get("providerPublishTime"))
    return {
        "title": title,
        "link": link,
        "publisher": text(item.get("publisher")),
        "publishedAt": iso_time(published) if published and published < MAX_TIME else None,
        "description": text(item.get("summary")),
        "type": text(item.get("type")),
    }


def add_profile(yahoo: YahooClient, row: Record, extended: bool) -> None:
    """Sector and industry; with `extended` also the news and the session's VWAP."""
    if extended:
        row["news"] = []
        row["indicators"].update(vwap=None, vwapDistance=None)
    listing, news = search(yahoo, row["symbol"], NEWS_COUNT if extended else 0)
    row.update(sector=text(listing.get("sector")) or "N/A", industry=text(listing.get("industry")))
    if extended:
        items = filter(None, map(_read_news, news))
        row["news"] = sorted(items, key=lambda item: item["publishedAt"] or "", reverse=True)
        vwap = compute_vwap(_fetch_bars_if_any(yahoo, row["symbol"], "1d", "5m"))
        distance = percent_change(row["price"], vwap)
        row["indicators"].update(vwap=rounded(vwap, 4), vwapDistance=distance)
