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


def _score_history(votes: int, rsi: Optional[float]) -> float:
    """The other 35 points: the trend, and the RSI's distance from 50."""
    return 25 * _share(votes, 5) + (0 if rsi is None else 10 * _share(rsi - 50, 20))


def score_activity(row: Record) -> float:
    """How much happens, up or down. It selects the rows, or sells would vanish from a scan."""
    indicators = row["indicators"]
    quote_points = score_quote(row, indicators["atrPercent"])
    return round(quote_points + _score_history(_trend_votes(row), indicators["rsi"]), 1)


def _score_opportunity(row: Record) -> float:
    """The same sum of only what favours a buyer: volume, for one, counts on a rising day."""
    indicators = row["indicators"]
    upside = {**row, "distanceFromLow": None}
    if (row["changePercent"] or 0) <= 0:
        upside.update(changePercent=None, volumeRatio=None)
    rsi = max(indicators["rsi"] or 50, 50)
    quote_points = score_quote(upside, indicators["atrPercent"])
    return round(quote_points + _score_history(max(_trend_votes(row), 0), rsi), 1)


def _signal(row: Record, votes: int, activity: float) -> str:
    """The trend's direction, unless today's move turns against it by a whole day's usual range."""
    move = row["changePercent"] or 0
    is_against = move * votes < 0
    usual_range = row["indicators"]["atrPercent"] or TYPICAL_ATR_PERCENT
    if abs(votes) < MIN_SIGNAL_VOTES or (is_against and abs(move) >= usual_range):
        return "NEUTRAL"
    signal = "BUY" if votes > 0 else "SELL"
    # Activity is high on the day of a crash, too, which makes no buy strong.
    is_strong = abs(votes) >= MIN_STRONG_VOTES and activity >= MIN_STRONG_SCORE and not is_against
    return f"STRONG_{signal}" if is_strong else signal


def rate(row: Record) -> Record:
    votes, activity = _trend_votes(row), score_activity(row)
    level = next(name for lowest, name in ALERT_LEVELS if activity >= lowest)
    signal = _signal(row, votes, activity)
    return {"opportunityScore": _score_opportunity(row), "signal": signal, "alertLevel": level}
