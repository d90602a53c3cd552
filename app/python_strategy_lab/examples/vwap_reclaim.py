"""VWAP Reclaim, a long-only starter strategy.

Buys when a green bar closes back above the session VWAP. The stop is just under
that bar's low, and a close below VWAP exits early.

Parameters:
    risk_reward (2.0): distance of the target, in multiples of the risk
    stop_buffer_pct (0.001): room under the low, as a fraction (0.001 is 0.1%)
    session_gap_secs (5400): a longer gap between two bars starts a new session
"""

from datetime import datetime, timezone

# A backtest calls with one more bar each time, so the last call's sums are carried on.
_last = {"key": None, "sums": (0.0, 0.0)}


def _seconds(bar):
    try:
        moment = datetime.fromisoformat(str(bar.get("date")).replace("Z", "+00:00"))
    except ValueError:
        return None
    return moment.replace(tzinfo=moment.tzinfo or timezone.utc).timestamp()


def _is_same_session(earlier, later, gap_secs):
    first, second = _seconds(earlier), _seconds(later)
    return first is not None and second is not None and second - first <= gap_secs


def _session_vwap(bars, gap_secs):
    """Returns None for a session without volume."""
    start, (turnover, volume) = len(bars) - 1, (0.0, 0.0)
    while start > 0 and _is_same_session(bars[start - 1], bars[start], gap_secs):
        if _last["key"] == (start, bars[start - 1], gap_secs):
            turnover, volume = _last["sums"]
            break
        start -= 1
    for index in range(start, len(bars)):
        bar = bars[index]
        shares = bar.get("volume") or 0
        turnover += (bar["high"] + bar["low"] + bar["close"]) / 3 * shares
        volume += shares
    _last.update(key=(len(bars), dict(bars[-1]), gap_secs), sums=(turnover, volume))
    return turnover / volume if volume > 0 else None


def evaluate(bars, position, params):
    hold = {"action": "hold"}
    if len(bars) < 3:
        return hold
    risk_reward = float(params.get("risk_reward", 2.0))
    stop_buffer = float(params.get("stop_buffer_pct", 0.001))
    vwap = _session_vwap(bars, float(params.get("session_gap_secs", 5400)))
    if vwap is None:
        return hold

    last = bars[-1]
    close = last["close"]
    if position["side"] == "long" and close < vwap:
        return {"action": "exit", "reason": "lost vwap"}
    is_green_reclaim = bars[-2]["close"] < vwap < close and close > last["open"]
    stop = last["low"] * (1 - stop_buffer)
    if position["side"] != "flat" or not is_green_reclaim or close <= stop:
        return hold
    return {
        "action": "enter_long",
        "stop_loss": round(stop, 4),
        "take_profit": round(close + (close - stop) * risk_reward, 4),
        "reason": "vwap reclaim on green bar",
    }
