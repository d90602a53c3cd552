"""RSI Dip Recovery, a long-only starter strategy.

Buys when RSI crosses back up out of the oversold zone, with a fixed stop and no
target. Exits once RSI has recovered.

Parameters:
    rsi_period (14): number of price changes in the RSI
    oversold (30): the level that RSI must cross upwards
    exit_rsi (55): the level at which it exits
    stop_pct (1.5): distance of the stop, in percent
"""


def _rsi(closes, period):
    """Uses simple averages, without Wilder's smoothing. None with too few closes."""
    if len(closes) < period + 1:
        return None
    recent = closes[-(period + 1) :]
    changes = [later - earlier for earlier, later in zip(recent, recent[1:])]
    gains = sum(change for change in changes if change > 0)
    losses = -sum(change for change in changes if change < 0)
    return 100 - 100 / (1 + gains / losses) if losses else 100.0


def evaluate(bars, position, params):
    hold = {"action": "hold"}
    period = int(float(params.get("rsi_period", 14)))
    oversold = float(params.get("oversold", 30))
    exit_rsi = float(params.get("exit_rsi", 55))
    stop_pct = float(params.get("stop_pct", 1.5))

    closes = [bar["close"] for bar in bars[-(period + 2) :]]
    now, before = _rsi(closes, period), _rsi(closes[:-1], period)
    if now is None or before is None:
        return hold
    if position["side"] == "long" and now >= exit_rsi:
        return {"action": "exit", "reason": "rsi recovered"}
    if position["side"] == "flat" and before < oversold <= now:
        return {
            "action": "enter_long",
            "stop_loss": round(closes[-1] * (1 - stop_pct / 100), 4),
            "reason": "rsi oversold recovery",
        }
    return hold
