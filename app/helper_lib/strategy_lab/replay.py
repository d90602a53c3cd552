"""Trades a strategy's decisions over historical bars, as the live runner models them. No costs."""

from __future__ import annotations

import math
import re
from datetime import datetime
from typing import Any, Callable, Dict, List, Optional, Set, Tuple

from ..eastern_time import DAY_SECONDS, eastern_clock
from .strategy import Strategy

Record = Dict[str, Any]
# The date of its bar, and the price.
_Fill = Tuple[str, float]

DEFAULT_NOTIONAL = 10_000
_UNIT_SECONDS = {"s": 1, "m": 60, "h": 3_600, "d": DAY_SECONDS, "w": 7 * DAY_SECONDS}
_FLAT: Record = {
    "side": "flat",
    "quantity": 0,
    "entry_price": None,
    "stop_loss": None,
    "take_profit": None,
    "entry_index": None,
    "entry_date": None,
    "bars_held": 0,
}


def _to_number(value: Any) -> Optional[float]:
    try:
        number = float(value)
    except (TypeError, ValueError):
        return None
    return number if math.isfinite(number) else None


def round_half_up(value: float, decimals: int) -> float:
    """Rounds the same way as the live scoreboard."""
    return math.floor((value + 2**-52) * 10**decimals + 0.5) / 10**decimals


def bar_instant(date: str) -> float:
    return datetime.fromisoformat(date.replace("Z", "+00:00")).timestamp()


def position_notional(params: Record) -> float:
    return (
        _to_number(params.get("position_notional"))
        or _to_number(params.get("initial_capital"))
        or DEFAULT_NOTIONAL
    )


def _clock_minutes(text: Any, fallback: int) -> int:
    match = re.match(r"\s*([01]?\d|2[0-3]):([0-5]\d)", str(text))
    return int(match[1]) * 60 + int(match[2]) if match else fallback


def _bar_seconds(bar_size: str) -> float:
    match = re.match(r"\s*(\d+(?:\.\d+)?)\s*([smhdw])", bar_size.lower())
    return float(match[1]) * _UNIT_SECONDS[match[2]] if match else 60


def _session_test(seconds: float, params: Record) -> Callable[[Record], bool]:
    """Whether a bar ends within the session: live, nothing is evaluated outside it."""
    start = _clock_minutes(params.get("session_start"), 0)
    end = _clock_minutes(params.get("session_end"), 24 * 60)

    def ends_in_session(bar: Record) -> bool:
        clock = eastern_clock(bar_instant(bar["date"]) + seconds)
        return start <= clock.hour * 60 + clock.minute <= end

    return ends_in_session


def _bracket_exit(position: Record, bar: Record) -> Optional[Tuple[float, str]]:
    """The stop is tested first. A bar that opens beyond a level fills at its open."""
    stop, target = position["stop_loss"], position["take_profit"]
    if position["side"] == "long":
        if stop is not None and bar["low"] <= stop:
            return min(bar["open"], stop), "stop_loss"
        if target is not None and bar["high"] >= target:
            return max(bar["open"], target), "take_profit"
    elif position["side"] == "short":
        if stop is not None and bar["high"] >= stop:
            return max(bar["open"], stop), "stop_loss"
        if target is not None and bar["low"] <= target:
            return min(bar["open"], target), "take_profit"
    return None


class _Account:
    def __init__(self, params: Record) -> None:
        self.position = dict(_FLAT)
        self.trades: List[Record] = []
        self._notional = position_notional(params)
        self._allows_short = params.get("allow_short") is not False
        self._signalled: Set[Tuple[str, str]] = set()
        self._entered_at = ""

    def follow(self, decision: Record, decided: Record, index: int, fill: _Fill) -> None:
        """Acts on the decision about the bar `decided`, whose index is `index`."""
        action = str(decision.get("action")).lower()
        if self.position["side"] == "flat":
            if action == "enter_long" or (action == "enter_short" and self._allows_short):
                self._enter(action, decision, decided, index, fill)
        elif action == "exit":
            self.close(fill, str(decision.get("reason") or "strategy_exit"))
        else:
            self._set_levels(decision)

    def close(self, fill: _Fill, reason: str) -> None:
        position, self.position = self.position, dict(_FLAT)
        date, price = fill
        move = (price - position["entry_price"]) * (1 if position["side"] == "long" else -1)
        self.trades.append(
            {
                "side": position["side"],
                "quantity": position["quantity"],
                "entryDate": self._entered_at,
                "entryPrice": round_half_up(position["entry_price"], 6),
                "exitDate": date,
                "exitPrice": round_half_up(price, 6),
                "pnl": round_half_up(move * position["quantity"], 4),
                "barsHeld": position["bars_held"],
                "reason": reason,
            }
        )

    def _enter(
        self, action: str, decision: Record, decided: Record, index: int, fill: _Fill
    ) -> None:
        named_bar = decision.get("signal_bar_date", decision.get("signalBarDate"))
        signal = (action, str(named_bar or decided["date"]))
        date, price = fill
        if min(decided["close"], price) <= 0 or (named_bar and signal in self._signalled):
            return
        self._signalled.add(signal)
        self._entered_at = date
        self.position.update(
            side="long" if action == "enter_long" else "short",
            quantity=max(1, math.floor(self._notional / decided["close"])),
            entry_price=price,
            entry_index=index,
            entry_date=decided["date"],
        )
        self._set_levels(decision)

    def _set_levels(self, decision: Record) -> None:
        for level in ("stop_loss", "take_profit"):
            if level in decision:
                self.position[level] = _to_number(decision[level])


def replay(strategy: Strategy, bars: List[Record], bar_size: str, params: Record) -> List[Record]:
    """Returns the round trips, oldest first."""
    account = _Account(params)
    seconds = _bar_seconds(bar_size)
    ends_in_session = _session_test(seconds, params)
    # Live, a daily bar is first seen on the next morning.
    fills_next_day = seconds >= DAY_SECONDS
    waiting: Optional[Tuple[Record, Record, int]] = None
    for index, bar in enumerate(bars):
        strategy.add_bar(bar)
        if waiting:
            account.follow(*waiting, (bar["date"], bar["open"]))
            waiting = None
        if account.position["side"] != "flat":
            account.position["bars_held"] += 1
        bracket_exit = _bracket_exit(account.position, bar)
        if bracket_exit:
            price, reason = bracket_exit
            account.close((bar["date"], price), reason)
            continue
        decision = strategy.decide(dict(account.position))
        if decision and fills_next_day:
            waiting = (decision, bar, index)
        elif decision and ends_in_session(bar):
            account.follow(decision, bar, index, (bar["date"], bar["close"]))
    if account.position["side"] != "flat":
        account.close((bars[-1]["date"], bars[-1]["close"]), "end_of_data")
    return account.trades
