"""Indicators of the latest bar. Each is None where the history is too short."""

from __future__ import annotations

from statistics import fmean, pstdev
from typing import List, Optional, Sequence

from ..bars import Bar
from ..yahoo_finance import Record, rounded


def percent_change(value: Optional[float], base: Optional[float]) -> Optional[float]:
    return round((value / base - 1) * 100, 2) if value is not None and base else None


def _smooth(values: Sequence[float], period: int, weight: float) -> List[float]:
    """Exponential averages, seeded with the mean of the first `period` values."""
    if len(values) < period:
        return []
    averages = [fmean(values[:period])]
    for value in values[period:]:
        averages.append(averages[-1] + weight * (value - averages[-1]))
    return averages


def _ema(values: Sequence[float], period: int) -> List[float]:
    return _smooth(values, period, 2 / (period + 1))


def _last(values: Sequence[float]) -> Optional[float]:
    return values[-1] if values else None


def _wilder(values: Sequence[float], period: int = 14) -> Optional[float]:
    return _last(_smooth(values, period, 1 / period))


def _rsi(closes: Sequence[float]) -> Optional[float]:
    moves = [after - before for before, after in zip(closes, closes[1:])]
    gain = _wilder([max(move, 0) for move in moves])
    loss = _wilder([max(-move, 0) for move in moves])
    if gain is None or loss is None:
        return None
    return 100 * gain / (gain + loss) if gain + loss else 50


def _macd_histogram(closes: Sequence[float]) -> Optional[float]:
    slow = _ema(closes, 26)
    line = [fast - base for fast, base in zip(_ema(closes, 12)[26 - 12 :], slow)]
    signal = _last(_ema(line, 9))
    return None if signal is None else line[-1] - signal


def _bollinger(closes: Sequence[float], period: int = 20) -> Record:
    if len(closes) < period:
        return {"percentB": None, "upper": None, "lower": None}
    middle, reach = fmean(closes[-period:]), 2 * pstdev(closes[-period:])
    percent_b = (closes[-1] - middle + reach) / (2 * reach) if reach else None
    return {
        "percentB": rounded(percent_b, 3),
        "upper": rounded(middle + reach, 4),
        "lower": rounded(middle - reach, 4),
    }


def _atr(bars: Sequence[Bar]) -> Optional[float]:
    pairs = zip(bars, bars[1:])
    return _wilder([max(bar.high, old.close) - min(bar.low, old.close) for old, bar in pairs])


def compute_indicators(daily_bars: Sequence[Bar]) -> Record:
    closes = [bar.close for bar in daily_bars]
    atr = _atr(daily_bars)
    return {
        "rsi": rounded(_rsi(closes)),
        "momentum": percent_change(closes[-1], closes[-11]) if len(closes) > 10 else None,
        "ema9": rounded(_last(_ema(closes, 9)), 4),
        "ema21": rounded(_last(_ema(closes, 21)), 4),
        "macd": {"histogram": rounded(_macd_histogram(closes), 4)},
        "bollinger": _bollinger(closes),
        "atr": rounded(atr, 4),
        "atrPercent": rounded(100 * atr / closes[-1]) if atr is not None and closes[-1] else None,
    }


def compute_vwap(bars: Sequence[Bar]) -> Optional[float]:
    volume = sum(bar.volume for bar in bars)
    traded = sum((bar.high + bar.low + bar.close) / 3 * bar.volume for bar in bars)
    return traded / volume if volume else None
