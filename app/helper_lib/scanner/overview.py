"""The market overview: indices, breadth, capital flow, macro quotes, sectors and the pulse."""

from __future__ import annotations

from datetime import date, timedelta
from statistics import fmean
from typing import Dict, List, Optional, Sequence

from ..eastern_time import EPOCH, iso_time
from ..trading_calendar import days_between, is_trading_day, trades_around_the_clock
from ..yahoo_finance import (
    Record,
    YahooClient,
    YahooError,
    fetch_closes,
    fetch_largest_stocks,
    number,
    rounded,
    run_parallel,
)
from ..yahoo_finance.endpoints import Closes
from .indicators import percent_change
from .pair_quotes import complete_pair_quote, fetch_day_quotes
from .rows import read_quote

# The page translates these labels by their exact text.
INDICES = {"^GSPC": "S&P 500", "^IXIC": "Nasdaq", "^DJI": "Dow Jones", "^RUT": "Russell 2000"}
MACRO = {
    "^TNX": ("us10y", "US 10Y", "yield"),
    "DX-Y.NYB": ("dollar", "US Dollar", "price"),
    "CL=F": ("oil", "Crude Oil", "price"),
    "GC=F": ("gold", "Gold", "price"),
    "BTC-USD": ("bitcoin", "Bitcoin", "price"),
    "^VIX": ("vix", "VIX", "price"),
}
SECTORS = {
    "XLK": "Technology",
    "XLC": "Communication",
    "XLY": "Consumer Disc.",
    "XLP": "Consumer Staples",
    "XLF": "Financials",
    "XLV": "Health Care",
    "XLI": "Industrials",
    "XLE": "Energy",
    "XLB": "Materials",
    "XLU": "Utilities",
    "XLRE": "Real Estate",
}
FLOW_GROUPS = (
    ("healthcare", "Healthcare", ("XLV",)),
    ("energy", "Energy", ("XLE",)),
    ("financials", "Financials", ("XLF",)),
    ("technology", "Technology", ("XLK",)),
    ("ai", "AI Infrastructure", ("AIQ",)),
    ("semiconductors", "Semiconductors", ("SMH",)),
    ("consumer", "Consumer", ("XLY", "XLP")),
)
PULSE = {"SPY": "SPY", "QQQ": "QQQ", "^VIX": "VIX"}
FLOW_FUNDS = [symbol for _, _, symbols in FLOW_GROUPS for symbol in symbols]
SYMBOLS = list(dict.fromkeys([*INDICES, *MACRO, *SECTORS, *FLOW_FUNDS, *PULSE]))

BREADTH_SAMPLE_SIZE = 500
MIN_FLOW_SCORE = 0.15
FULL_FLOW_SCORE = 2


def _daily_closes(closes: Optional[Closes]) -> Dict[date, float]:
    """One close per day: the current one can come twice."""
    points = closes.points if closes else []
    return {EPOCH + timedelta(seconds=at): close for at, close in points}


def _estimate_quote(yahoo: YahooClient, symbol: str, days: Dict[date, float]) -> Record:
    """Price and previous close from closes, which need no crumb. Empty when the day before is lost."""
    if trades_around_the_clock(symbol):
        return complete_pair_quote(yahoo, symbol, {})
    if len(days) < 2:
        return {}
    before, last = list(days)[-2:]
    if any(map(is_trading_day, days_between(before + timedelta(1), last - timedelta(1)))):
        return {}
    return {"regularMarketPrice": days[last], "regularMarketPreviousClose": days[before]}


def _read_figures(symbol: str, quote: Record, days: List[float]) -> Optional[Record]:
    row = read_quote({**quote, "symbol": symbol})
    if not row or row["changePercent"] is None:
        return None
    return {**row, "change5dPct": percent_change(days[-1], days[-6]) if len(days) > 5 else None}


def _flow_group(key: str, label: str, funds: Sequence[Record]) -> Record:
    change = fmean(fund["changePercent"] for fund in funds)
    ratios = [fund["volumeRatio"] for fund in funds if fund["volumeRatio"] is not None]
    ratio = fmean(ratios) if ratios else None
    # Volume scales the move, within bounds.
    score = change * (1 if ratio is None else min(max(ratio, 0.5), 2))
    direction = "neutral" if abs(score) < MIN_FLOW_SCORE else "inflow" if score > 0 else "outflow"
    return {
        "key": key,
        "label": label,
        "direction": direction,
        "strength": rounded(min(abs(score) / FULL_FLOW_SCORE, 1)),
        "sampleSize": len(funds),
        "avgChangePct": rounded(change),
        "avgVolumeRatio": rounded(ratio),
        "flowScore": rounded(score),
        "source": "ETF_PRICE_VOLUME_PROXY",
        "instruments": [
            {
                "symbol": fund["symbol"],
                "changePct": fund["changePercent"],
                "volumeRatio": fund["volumeRatio"],
                "dollarVolume": fund["volume"] and round(fund["volume"] * fund["price"]),
            }
            for fund in funds
        ],
    }


def measure_breadth(quotes: Sequence[Record], is_premarket: bool) -> Optional[Record]:
    # Before the open the regular figures are still yesterday's.
    field = "preMarketChangePercent" if is_premarket else "regularMarketChangePercent"
    changes = [change for change in (number(q.get(field)) for q in quotes) if change is not None]
    if not changes:
        return None
    advancing = sum(change > 0 for change in changes)
    breadth = {
        "advancingPct": round(100 * advancing / len(changes), 1),
        "advancing": advancing,
        "declining": sum(change < 0 for change in changes),
        "source": f"Largest US stocks ({len(changes)})",
    }
    return {**breadth, "session": "premarket"} if is_premarket else breadth


def _pulse(closes: Dict[str, Closes], rows: Dict[str, Record]) -> Optional[Record]:
    def previous_close(symbol: str) -> Optional[float]:
        # The chart's own may be the close of the very session that it shows, until the next opens.
        row = rows.get(symbol)
        return row["previousClose"] if row else closes[symbol].before_range

    series = [
        {
            "symbol": symbol,
            "label": label,
            "prevClose": previous_close(symbol),
            "points": [{"t": iso_time(at), "c": round(c, 4)} for at, c in closes[symbol].points],
        }
        for symbol, label in PULSE.items()
        if symbol in closes and closes[symbol].points
    ]
    return {"series": series} if series else None


def market_overview(yahoo: YahooClient, is_premarket: bool) -> Record:
    """A part that fails is a warning; without any price the whole overview fails."""
    requests = {
        "Quotes": lambda: fetch_day_quotes(yahoo, SYMBOLS),
        "Daily closes": lambda: fetch_closes(yahoo, SYMBOLS, "1mo", "1d"),
        "Session pulse": lambda: fetch_closes(yahoo, list(PULSE), "1d", "5m"),
        "Breadth": lambda: fetch_largest_stocks(yahoo, BREADTH_SAMPLE_SIZE),
    }
    results = dict(zip(requests, run_parallel(lambda fetch: fetch(), requests.values())))
    errors = {part: error for part, error in results.items() if isinstance(error, YahooError)}
    quotes, daily, intraday, sample = ({} if part in errors else results[part] for part in requests)

    rows = {}
    for symbol in SYMBOLS:
        days = _daily_closes(daily.get(symbol))
        quote = quotes.get(symbol) or _estimate_quote(yahoo, symbol, days)
        row = _read_figures(symbol, quote, list(days.values()))
        if row:
            rows[symbol] = row
    if not rows:
        raise next(iter(errors.values()), YahooError("Yahoo Finance returned no market quotes."))

    def pick(symbols: Sequence[str]) -> List[Record]:
        return [rows[symbol] for symbol in symbols if symbol in rows]

    def entry(row: Record, label: str, **more: object) -> Record:
        return {"symbol": row["symbol"], "label": label, "changePct": row["changePercent"], **more}

    def macro_entry(row: Record) -> Record:
        key, label, form = MACRO[row["symbol"]]
        figures = {"value": row["price"], "change": row["change"], "pricedAt": row["timestamp"]}
        return entry(row, label, key=key, format=form, **figures)

    def sector_entry(row: Record) -> Record:
        figures = {name: row[name] for name in ("change5dPct", "volumeRatio")}
        return entry(row, SECTORS[row["symbol"]], **figures)

    return {
        # All but a premarket breadth and the macro quotes belongs to this session.
        "pricedAt": max((row["timestamp"] for row in pick(INDICES) if row["timestamp"]), default=None),
        "indices": [entry(row, INDICES[row["symbol"]], value=row["price"]) for row in pick(INDICES)],
        "breadth": measure_breadth(sample, is_premarket),
        "capitalFlow": [
            _flow_group(key, label, pick(funds)) for key, label, funds in FLOW_GROUPS if pick(funds)
        ],
        "macro": [macro_entry(row) for row in pick(MACRO)],
        "sectors": [sector_entry(row) for row in pick(SECTORS)],
        "intradayPulse": _pulse(intraday, rows),
        "warnings": [f"{part} unavailable: {error}" for part, error in errors.items()],
    }
