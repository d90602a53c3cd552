"""Trades a strategy's decisions over historical bars, as the live runner models them. No costs."""

from __future__ import annotations

import io
import math
import time
from contextlib import redirect_stdout
from typing import Dict, List, NamedTuple, Optional, Set, Tuple

from ..eastern_time import eastern_clock
from .bar_list import MAX_BARS
from .decisions import LEVELS, Decision, Problem, Record, to_number
from .output import Output
from .reply import LabError
from .schedule import Schedule, bar_instant
from .strategy import Strategy

# The date of its bar, and the price.
_Fill = Tuple[str, float]

DEFAULT_NOTIONAL = 10_000
# The server kills a backtest after this time.
MAX_SECONDS = 300
# How long decisions are repeated without the memory of earlier calls: enough for thousands of trades,
# unless each call computes much that the strategy otherwise caches.
MAX_CHECK_SECONDS = 10
MOVED_LEVEL = Problem(
    "moved level",
    "stop_loss or take_profit was moved after the entry. Live, the broker's orders stay where they"
    ' were: to follow a moved level, return "exit" when the price reaches it.',
)
REMEMBERED = Problem(
    "remembered",
    "This decision depends on what the code remembers of earlier calls. Live, it remembers nothing, and"
    " wouldn't signal it: compute it from bars and position.",
)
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


def round_half_up(value: float, decimals: int) -> float:
    """Rounds the same way as the live scoreboard."""
    return math.floor((value + 2**-52) * 10**decimals + 0.5) / 10**decimals


def position_notional(params: Record) -> float:
    return (
        to_number(params.get("position_notional"))
        or to_number(params.get("initial_capital"))
        or DEFAULT_NOTIONAL
    )


def entry_quantity(params: Record, price: float) -> int:
    """Returns whole shares, at least one; 0 without a usable price."""
    return max(1, math.floor(position_notional(params) / price)) if price > 0 else 0


def bracket_exit(position: Record, bar: Record) -> Optional[Tuple[float, str]]:
    """Returns the price and the reason if a bar reaches a level. One that opens beyond a level fills
    at its open. One that touches both may have touched either first, so the stop counts.
    """
    upwards = {"long": 1, "short": -1}.get(position["side"], 0)
    levels = [
        (position[name], direction, name)
        for name, direction in (("stop_loss", -upwards), ("take_profit", upwards))
        if upwards and position[name] is not None
    ]
    for level, direction, name in levels:
        if (bar["open"] - level) * direction >= 0:
            return bar["open"], name
    for level, direction, name in levels:
        if (bar["high" if direction > 0 else "low"] - level) * direction >= 0:
            return level, name
    return None


class _Account:
    def __init__(self, params: Record) -> None:
        self.position = dict(_FLAT)
        self.trades: List[Record] = []
        self._params = params
        self._allows_short = params.get("allow_short") is not False
        self._signalled: Set[Tuple[str, str]] = set()
        # The stop and target with which the entry was sent.
        self._sent_levels: Record = {}
        self._entered_at = ""
        self._realized = 0.0

    def pnl_at(self, price: float) -> float:
        """Returns the total P&L, with the open position valued at a price."""
        return self._realized + self._open_pnl(price)

    def _open_pnl(self, price: float) -> float:
        side, entry_price = self.position["side"], self.position["entry_price"]
        if side == "flat":
            return 0.0
        return (price - entry_price) * self.position["quantity"] * (1 if side == "long" else -1)

    def snapshot(self, bar_count: int) -> Record:
        """Returns the `position` argument for a call with so many bars."""
        entry_index = bar_count - 1 - self.position["bars_held"]
        is_known = self.position["side"] != "flat" and entry_index >= 0
        return {**self.position, "entry_index": entry_index if is_known else None}

    def acts_on(self, action: str) -> bool:
        if self.position["side"] != "flat":
            return action == "exit"
        return action == "enter_long" or (action == "enter_short" and self._allows_short)

    def is_as_sent(self, bar: Record) -> bool:
        """Whether the broker's stop and target, which stay put, do the same in this bar as moved ones."""
        sent = {**self.position, **self._sent_levels}
        return bracket_exit(sent, bar) == bracket_exit(self.position, bar)

    def follow(self, decision: Decision, decided: Record, fill: _Fill) -> None:
        """Acts on the decision about the bar `decided`."""
        if self.position["side"] == "flat":
            if self.acts_on(decision.action):
                self._enter(decision, decided, fill)
        elif decision.action == "exit":
            self.close(fill, decision.reason or "strategy_exit")
        else:
            self.position.update(decision.levels)

    def close(self, fill: _Fill, reason: str) -> None:
        date, price = fill
        pnl = round_half_up(self._open_pnl(price), 4)
        self._realized += pnl
        position, self.position = self.position, dict(_FLAT)
        self.trades.append(
            {
                "side": position["side"],
                "quantity": position["quantity"],
                "entryDate": self._entered_at,
                "entryPrice": round_half_up(position["entry_price"], 6),
                "exitDate": date,
                "exitPrice": round_half_up(price, 6),
                "pnl": pnl,
                "barsHeld": position["bars_held"],
                "reason": reason,
            }
        )

    def _enter(self, decision: Decision, decided: Record, fill: _Fill) -> None:
        signal = decision.action, decision.signal_date
        date, price = fill
        quantity = entry_quantity(self._params, decided["close"])
        if quantity == 0 or price <= 0 or (decision.names_bar and signal in self._signalled):
            return
        self._signalled.add(signal)
        self._entered_at = date
        self.position.update(
            side="long" if decision.action == "enter_long" else "short",
            quantity=quantity,
            entry_price=price,
            entry_date=decided["date"],
            **decision.levels,
        )
        self._sent_levels = {name: self.position[name] for name in LEVELS}


class _Problems:
    """What the strategy's decisions got wrong, each subject once."""

    def __init__(self) -> None:
        self._found: Dict[str, Tuple[str, int]] = {}

    def add(self, problem: Optional[Problem], bar: Record) -> None:
        if not problem:
            return
        first = f"{eastern_clock(bar_instant(bar['date'])):%Y-%m-%d %H:%M} ET: {problem.text}"
        text, count = self._found.get(problem.subject, (first, 0))
        self._found[problem.subject] = text, count + 1

    def list(self) -> List[str]:
        return [
            text + (f" ({count} times)" if count > 1 else "")
            for text, count in self._found.values()
        ]


class _Pace:
    """Stops a backtest that couldn't finish in time, instead of letting the user wait for nothing."""

    _BARS_TIMED = 1_000

    def __init__(self, bar_count: int) -> None:
        self._bar_count = bar_count
        self._started_at = self._timed_from = time.monotonic()

    def check(self, done: int) -> None:
        if done % self._BARS_TIMED:
            return
        now = time.monotonic()
        seconds_a_bar = (now - self._timed_from) / self._BARS_TIMED
        self._timed_from = now
        total = now - self._started_at + seconds_a_bar * (self._bar_count - done)
        # Earlier calls have fewer bars to read. The margin is for a machine that is busy for a while.
        if done > MAX_BARS and total > 1.5 * MAX_SECONDS:
            raise LabError(
                f"The backtest would take {total / 60:.0f} minutes, and {MAX_SECONDS // 60} are the"
                f" limit: evaluate needs {seconds_a_bar * 1000:.1f} ms for each bar. Test a shorter"
                " period, or let it read fewer bars on each call."
            )


class Replay(NamedTuple):
    # Round trips, oldest first.
    trades: List[Record]
    # The largest fall of the account, with open positions valued at the close of each bar.
    max_drawdown: float
    problems: List[str]
    output: List[str]


def replay(
    strategy: Strategy, schedule: Schedule, bars: List[Record], params: Record
) -> Replay:
    account = _Account(params)
    problems = _Problems()
    output = Output(bars[0]["date"])
    peak = drawdown = 0.0
    waiting: Optional[Tuple[Decision, Record]] = None
    check_seconds = 0.0
    pace = _Pace(len(bars))
    for done, bar in enumerate(bars, 1):
        bar_count = strategy.add_bar(bar)
        if waiting:
            account.follow(*waiting, (bar["date"], bar["open"]))
            waiting = None
        if account.position["side"] != "flat":
            account.position["bars_held"] += 1
            if not account.is_as_sent(bar):
                problems.add(MOVED_LEVEL, bar)
        level_reached = bracket_exit(account.position, bar)
        if level_reached:
            price, reason = level_reached
            account.close((bar["date"], price), reason)
        else:
            output.bar_date = bar["date"]
            position = account.snapshot(bar_count)
            with redirect_stdout(output):
                decision, problem = strategy.decide(dict(position))
            output.add_debug(decision.debug)
            if schedule.decides_on(bar):
                problems.add(problem, bar)
                if check_seconds < MAX_CHECK_SECONDS and account.acts_on(decision.action):
                    started_at = time.monotonic()
                    with redirect_stdout(io.StringIO()):
                        is_alike = strategy.decides_alike_afresh(position, decision.action)
                    problems.add(None if is_alike else REMEMBERED, bar)
                    check_seconds += time.monotonic() - started_at
                if schedule.fills_at_next_open:
                    waiting = decision, bar
                else:
                    account.follow(decision, bar, (bar["date"], bar["close"]))
        pnl = account.pnl_at(bar["close"])
        peak = max(peak, pnl)
        drawdown = max(drawdown, peak - pnl)
        pace.check(done)
    if account.position["side"] != "flat":
        account.close((bars[-1]["date"], bars[-1]["close"]), "end_of_data")
    return Replay(account.trades, drawdown, problems.list(), output.lines())
