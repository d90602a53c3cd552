"""Fundamentals from Yahoo's quote summary."""

from __future__ import annotations

import re
from datetime import timedelta
from typing import Optional

from ..eastern_time import EPOCH, eastern_date
from ..yahoo_finance import Record, dig, number, positive, records, text

MODULES = (
    "summaryDetail",
    "defaultKeyStatistics",
    "financialData",
    "recommendationTrend",
    "upgradeDowngradeHistory",
)
MAX_RECENT_RATINGS = 12
# Shares quoted in hundredths, and the currency of their companies' reports.
HUNDREDTHS = {"GBp": "GBP", "ILA": "ILS", "ZAc": "ZAR"}
# The page writes amounts with a dollar sign. Its charts are those of New York and Toronto.
DOLLARS = ("USD", "CAD")
GRADES = ("strongBuy", "buy", "hold", "sell", "strongSell")


def _read_rating(entry: Record) -> Record:
    graded_at = positive(entry.get("epochGradeDate"))
    return {
        "date": graded_at and eastern_date(graded_at).isoformat(),
        **{name: text(entry.get(name)) for name in ("firm", "action", "toGrade", "fromGrade")},
        **{name: positive(entry.get(name)) for name in ("currentPriceTarget", "priorPriceTarget")},
    }


def _read_report_ratios(summary: Record) -> Record:
    """Price to book and to sales. None when the company reports in another currency than its
    share's, since Yahoo divides the one by the other.
    """
    to_book = number(dig(summary, "defaultKeyStatistics", "priceToBook"))
    to_sales = number(dig(summary, "summaryDetail", "priceToSalesTrailing12Months"))
    quoted = text(dig(summary, "summaryDetail", "currency"))
    reported = text(dig(summary, "financialData", "financialCurrency")) or quoted
    if reported != HUNDREDTHS.get(quoted or "", quoted):
        return {"priceToBook": None, "priceToSales": None}
    if quoted in HUNDREDTHS:
        # Sales are compared with the market cap, which is in whole pounds.
        to_book = to_book and to_book / 100
    return {"priceToBook": to_book, "priceToSales": to_sales}


def _read_last_split(summary: Record) -> Optional[Record]:
    """`ratio` is the number of new shares for an old one."""
    split_at = positive(dig(summary, "defaultKeyStatistics", "lastSplitDate"))
    factor = text(dig(summary, "defaultKeyStatistics", "lastSplitFactor")) or ""
    parts = re.fullmatch(r"(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)", factor)
    if not split_at or not parts or not float(parts[1]) or not float(parts[2]):
        return None
    new, old = float(parts[1]), float(parts[2])
    # Yahoo also lists a spin-off, by its effect on the price, such as 1253:1000. It adds no shares.
    is_spin_off = new > old >= 1000
    day = EPOCH + timedelta(seconds=split_at)
    return {"date": day.isoformat(), "ratio": 1 if is_spin_off else new / old}


def read_summary(summary: Record) -> Record:
    """Every field of the record; None where the summary has no value."""

    def detail(name: str) -> object:
        return dig(summary, "summaryDetail", name)

    def analysts(name: str) -> object:
        return dig(summary, "financialData", name)

    def dollars(amount: object) -> Optional[float]:
        return positive(amount) if (text(detail("currency")) or "USD") in DOLLARS else None

    # A fraction here, unlike in a quote. Funds call it `yield`.
    dividend_yield = positive(detail("dividendYield")) or positive(detail("yield"))
    rating = text(analysts("recommendationKey"))
    trend = records(dig(summary, "recommendationTrend", "trend"))
    current = next((row for row in trend if row.get("period") == "0m"), {})
    breakdown = {grade: number(current.get(grade)) for grade in GRADES}
    history = records(dig(summary, "upgradeDowngradeHistory", "history"))
    return {
        "forwardPe": number(detail("forwardPE")),
        "trailingPe": number(detail("trailingPE")),
        # Yahoo serves it apart.
        "pegRatio": None,
        **_read_report_ratios(summary),
        "dividendYieldPct": dividend_yield and round(100 * dividend_yield, 4),
        "beta": number(detail("beta")),
        "marketCap": dollars(detail("marketCap")),
        # Tells a later reader whether a split has changed the scale since.
        "price": dollars(analysts("currentPrice")),
        "lastSplit": _read_last_split(summary),
        "sharesOutstanding": positive(dig(summary, "defaultKeyStatistics", "sharesOutstanding")),
        "analystTargetMean": dollars(analysts("targetMeanPrice")),
        "analystTargetHigh": dollars(analysts("targetHighPrice")),
        "analystTargetLow": dollars(analysts("targetLowPrice")),
        "analystTargetMedian": dollars(analysts("targetMedianPrice")),
        "analystRating": None if rating == "none" else rating,
        "recommendationMean": positive(analysts("recommendationMean")),
        "numberOfAnalystOpinions": number(analysts("numberOfAnalystOpinions")),
        "ratingBreakdown": breakdown if any(breakdown.values()) else None,
        "recentRatings": [_read_rating(entry) for entry in history[:MAX_RECENT_RATINGS]],
    }
