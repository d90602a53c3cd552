"""Score, signal and alert level of a row. A missing figure earns nothing and has no vote."""

from __future__ import annotations

from typing import Optional

from ..yahoo_finance import Record

ALERT_LEVELS = ((85, "CRITICAL"), (70, "HIGH"), (50, "MEDIUM"), (0, "LOW"))
MIN_SIGNAL_VOTES = 3
MIN_STRONG_VOTES = 4
MIN_STRONG_SCORE = 60
# Stands in for the ATR until the bars are fetched.
TYPICAL_ATR_PERCENT = 3


def _share(value: Optional[float], full: float) -> float:
    return min(abs(value or 0) / full, 1)


def _vote(value: Optional[float], pivot: Optional[float], margin: float = 0) -> int:
    if value is None or pivot is None or abs(value - pivot) <= margin:
        return 0
    return 1 if value > pivot else -1


def _trend_votes(row: Record) -> int:
    """From -5, all bearish, to 5, all bullish."""
    indicators = row["indicators"]
    return (
        _vote(row["price"], indicators["ema21"])
        + _vote(indicators["ema9"], indicators["ema21"])
        + _vote(indicators["macd"]["histogram"], 0)
        + _vote(indicators["momentum"], 0)
        + _vote(indicators["rsi"], 50, margin=5)
    )


def score_quote(row: Record, atr_percent: Optional[float] = TYPICAL_ATR_PERCENT) -> float:
    """The 65 points that need no history: volume, the day's move, nearness to a 52-week extreme."""
    distances = [row["distanceFromHigh"], row["distanceFromLow"]]
    nearest = min((_share(one, 10) for one in distances if one is not None), default=1)
    move = _share(row["changePercent"], 1.5 * atr_percent) if atr_percent else 0
    return 30 * _share(row["volumeRatio"], 2.5) + 25 * move + 10 * (1 - nearest)


def rate(row: Record) -> Record:
    rsi, votes = row["indicators"]["rsi"], _trend_votes(row)
    score = round(
        score_quote(row, row["indicators"]["atrPercent"])
        + 25 * _share(votes, 5)
        + (0 if rsi is None else 10 * _share(rsi - 50, 20)),
        1,
    )
    signal = "NEUTRAL" if abs(votes) < MIN_SIGNAL_VOTES else "BUY" if votes > 0 else "SELL"
    if abs(votes) >= MIN_STRONG_VOTES and score >= MIN_STRONG_SCORE:
        signal = f"STRONG_{signal}"
    level = next(name for lowest, name in ALERT_LEVELS if score >= lowest)
    return {"opportunityScore": score, "signal": signal, "alertLevel": level}
