"""A backtest's figures. The win rate is defined as on the live scoreboard."""

from __future__ import annotations

import math
import statistics
from typing import List, Optional

from ..eastern_time import eastern_date
from .decisions import Record
from .replay import Replay, round_half_up
from .schedule import Schedule, bar_instant


def _sharpe_ratio(
    trades: List[Record], bars: List[Record], periods_a_year: float
) -> Optional[float]:
    """Annualized, from the realized P&L of each day that has bars, or of each longer bar."""
    daily_pnl = {eastern_date(bar_instant(bar["date"])): 0.0 for bar in bars}
    for trade in trades:
        daily_pnl[eastern_date(bar_instant(trade["exitDate"]))] += trade["pnl"]
    results = [round(pnl, 4) for pnl in daily_pnl.values()]
    if len(set(results)) < 2:
        return None
    ratio = statistics.mean(results) / statistics.stdev(results)
    return round_half_up(ratio * math.sqrt(periods_a_year), 2)


def summarize(
    result: Replay, schedule: Schedule, bars: List[Record], notional: float
) -> Record:
    trades = result.trades
    total = sum(trade["pnl"] for trade in trades)
    wins = sum(trade["pnl"] > 0 for trade in trades)
    losses = sum(trade["pnl"] < 0 for trade in trades)
    shares = sum(trade["quantity"] for trade in trades)
    if trades:
        # One share or coin may cost more than the amount for a trade.
        notional = sum(trade["quantity"] * trade["entryPrice"] for trade in trades) / len(trades)
    return {
        "totalPnl": round_half_up(total, 2),
        "totalPnlPct": round_half_up(total / notional * 100, 2),
        "trades": len(trades),
        "wins": wins,
        "losses": losses,
        "winRate": round_half_up(wins / (wins + losses) * 100, 1) if wins + losses else 0,
        "maxDrawdown": round_half_up(result.max_drawdown, 2),
        "sharpeRatio": _sharpe_ratio(trades, bars, schedule.results_a_year),
        "avgQuantity": int(round_half_up(shares / len(trades), 0)) if trades else 0,
        "positionNotional": round_half_up(notional, 2),
    }
