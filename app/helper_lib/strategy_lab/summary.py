"""A backtest's figures. Win rate and drawdown are defined as on the live scoreboard."""

from __future__ import annotations

import math
import statistics
from typing import List, Optional

from ..eastern_time import eastern_date
from .replay import Record, bar_instant, round_half_up

TRADING_DAYS_A_YEAR = 252


def _sharpe_ratio(trades: List[Record], bars: List[Record]) -> Optional[float]:
    """Annualized, from the realized P&L of each day that has bars."""
    daily_pnl = {eastern_date(bar_instant(bar["date"])): 0.0 for bar in bars}
    for trade in trades:
        daily_pnl[eastern_date(bar_instant(trade["exitDate"]))] += trade["pnl"]
    results = [round(pnl, 4) for pnl in daily_pnl.values()]
    if len(set(results)) < 2:
        return None
    ratio = statistics.mean(results) / statistics.stdev(results)
    return round_half_up(ratio * math.sqrt(TRADING_DAYS_A_YEAR), 2)


def summarize(trades: List[Record], bars: List[Record], notional: float) -> Record:
    equity = peak = drawdown = 0.0
    for trade in trades:
        equity += trade["pnl"]
        peak = max(peak, equity)
        drawdown = max(drawdown, peak - equity)
    wins = sum(trade["pnl"] > 0 for trade in trades)
    losses = sum(trade["pnl"] < 0 for trade in trades)
    shares = sum(trade["quantity"] for trade in trades)
    if trades:
        # One share or coin may cost more than the amount for a trade.
        notional = sum(trade["quantity"] * trade["entryPrice"] for trade in trades) / len(trades)
    return {
        "totalPnl": round_half_up(equity, 2),
        "totalPnlPct": round_half_up(equity / notional * 100, 2),
        "trades": len(trades),
        "wins": wins,
        "losses": losses,
        "winRate": round_half_up(wins / (wins + losses) * 100, 1) if wins + losses else 0,
        "maxDrawdown": round_half_up(drawdown, 2),
        "sharpeRatio": _sharpe_ratio(trades, bars),
        "avgQuantity": int(round_half_up(shares / len(trades), 0)) if trades else 0,
        "positionNotional": round_half_up(notional, 2),
    }
