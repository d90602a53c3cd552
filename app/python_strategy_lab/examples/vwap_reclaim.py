"""VWAP reclaim: go long when a green bar closes back above the session's VWAP.

Params:
  risk_reward      the target's distance, as a multiple of the stop's (2)
  stop_buffer_pct  how far the stop lies below the last two lows (0.001 is 0.1%)
"""

from datetime import datetime
from functools import lru_cache
from zoneinfo import ZoneInfo

NEW_YORK = ZoneInfo("America/New_York")


@lru_cache(maxsize=4096)
def trading_date(stamp):
    return datetime.fromisoformat(stamp.replace("Z", "+00:00")).astimezone(NEW_YORK).date()


def todays_bars(bars):
    """Scans backwards and stops at yesterday, so that a long backtest stays fast."""
    today = trading_date(bars[-1]["date"])
    first = len(bars) - 1
    while first > 0 and trading_date(bars[first - 1]["date"]) == today:
        first -= 1
    return bars[first:]


def vwap(bars):
    volume = sum(bar["volume"] for bar in bars)
    if volume <= 0:
        return None
    turnover = sum((bar["high"] + bar["low"] + bar["close"]) / 3 * bar["volume"] for bar in bars)
    return turnover / volume


def evaluate(bars, position, params):
    bar = bars[-1]
    # The stop or the target closes an open position.
    if position["side"] != "flat" or bar["close"] <= bar["open"]:
        return None

    session = todays_bars(bars)
    level_before = vwap(session[:-1])
    if level_before is None or session[-2]["close"] >= level_before:
        return None
    level = vwap(session)
    if bar["close"] <= level:
        return None

    stop = min(bar["low"], session[-2]["low"]) * (1 - float(params.get("stop_buffer_pct", 0.001)))
    target = bar["close"] + (bar["close"] - stop) * float(params.get("risk_reward", 2))
    return {
        "action": "enter_long",
        "stop_loss": round(stop, 4),
        "take_profit": round(target, 4),
        "reason": "Reclaimed VWAP on a green bar",
        "debug": {"vwap": level},
    }
