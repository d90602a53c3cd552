"""A scan: candidates, filters, analysis of the most promising, ranking. And one symbol's detail."""

from __future__ import annotations

from typing import Callable, Iterable, List, NamedTuple, Optional

from ..yahoo_finance import (
    RateLimited,
    Record,
    YahooClient,
    YahooError,
    fetch_screener,
    run_parallel,
)
from .pair_quotes import fetch_day_quotes
from .rows import add_indicators, add_profile, read_quote
from .scoring import score_activity, score_quote

SCREENERS = (
    "most_actives",
    "day_gainers",
    "day_losers",
    "growth_technology_stocks",
    "undervalued_large_caps",
)
# The screeners above include hardly any company below this market cap.
SMALL_CAP_LIMIT = 2_000_000_000
SMALL_CAP_SCREENERS = ("small_cap_gainers", "aggressive_small_caps")


class Filters(NamedTuple):
    """A bound of 0 is no bound."""

    min_cap: float
    min_price: float
    max_price: float
    min_volume_ratio: float
    sort_by: str
    limit: int
    # Rows taken from each screener.
    candidate_limit: int
    # Candidates whose bars are fetched.
    deep_limit: int
    symbols: List[str]
    summary_only: bool


class Problems:
    """Collects errors, which become warnings if the scan still has rows."""

    def __init__(self) -> None:
        self.errors: List[YahooError] = []
        self.warnings: List[str] = []

    def note(self, what: str, results: Iterable[object]) -> None:
        """The scanner page recognizes and translates `what`: `describeGaps` in run-scan.ts."""
        errors = [result for result in results if isinstance(result, YahooError)]
        if errors:
            self.errors += errors
            self.warnings.append(f"{what} unavailable ({len(errors)}): {errors[-1]}")


def _find_candidates(yahoo: YahooClient, filters: Filters, problems: Problems) -> List[Record]:
    if filters.symbols:
        pages = run_parallel(
            lambda symbols: list(fetch_day_quotes(yahoo, symbols).values()), [filters.symbols]
        )
    else:
        screeners = SCREENERS + (SMALL_CAP_SCREENERS if filters.min_cap < SMALL_CAP_LIMIT else ())
        pages = run_parallel(
            lambda name: fetch_screener(yahoo, name, filters.candidate_limit), screeners
        )
    problems.note("Candidate lists", pages)
    quotes = (quote for page in pages if isinstance(page, list) for quote in page)
    rows = {row["symbol"]: row for row in map(read_quote, quotes) if row}
    unknown = [symbol for symbol in filters.symbols if symbol not in rows]
    if unknown and not problems.errors:
        problems.warnings.append(f"No quote for {', '.join(unknown)}.")
    return list(rows.values())


def _passes(row: Record, filters: Filters) -> bool:
    return (
        (row["marketCap"] is None or row["marketCap"] >= filters.min_cap)
        and row["price"] >= filters.min_price
        and (filters.max_price <= 0 or row["price"] <= filters.max_price)
        and (row["volumeRatio"] or 0) >= filters.min_volume_ratio
    )


def _best(rows: Iterable[Record], key: Callable[[Record], Optional[float]], count: int):
    return sorted(rows, key=lambda row: (key(row) is None, -(key(row) or 0)))[:count]


def scan(yahoo: YahooClient, filters: Filters) -> Record:
    """Raises if a failure left the scan without rows, unless that failure was the rate limit."""
    problems = Problems()

    def sort_value(row: Record) -> Optional[float]:
        return row[filters.sort_by]

    candidates = [r for r in _find_candidates(yahoo, filters, problems) if _passes(r, filters)]
    promise, rank = sort_value, sort_value
    if filters.sort_by == "opportunityScore":
        promise, rank = score_quote, score_activity
    candidates = _best(candidates, promise, max(filters.deep_limit, filters.limit))

    results = run_parallel(lambda row: add_indicators(yahoo, row), candidates)
    problems.note("Price histories", results)
    # A row without its history would be ranked on half a score.
    rated = [row for row, error in zip(candidates, results) if error is None]
    rows = _best(_best(rated, rank, filters.limit), sort_value, filters.limit)

    results = run_parallel(lambda row: add_profile(yahoo, row, not filters.summary_only), rows)
    problems.note("Company profiles", results)

    if not rows and problems.errors:
        limited = next((error for error in problems.errors if isinstance(error, RateLimited)), None)
        if not limited:
            raise problems.errors[0]
        problems.warnings = [str(limited)]
    return {"data": rows, "summaryOnly": filters.summary_only, "warnings": problems.warnings}


def detail(yahoo: YahooClient, symbol: str) -> Record:
    row = read_quote(fetch_day_quotes(yahoo, [symbol]).get(symbol, {}))
    warnings = []
    if row:
        add_indicators(yahoo, row)
        try:
            add_profile(yahoo, row, extended=True)
        except YahooError as error:
            warnings.append(f"Extended data unavailable: {error}")
    return {"found": row is not None, "symbol": symbol, "data": row, "warnings": warnings}
