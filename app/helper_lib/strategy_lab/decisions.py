"""Checks what a strategy returned, so that a mistake is named and never trades by accident."""

from __future__ import annotations

import math
import re
from typing import Any, Dict, List, NamedTuple, Optional, Tuple

from ..bars import whole

Record = Dict[str, Any]

ACTIONS = ("enter_long", "enter_short", "exit", "hold")
LEVELS = ("stop_loss", "take_profit")
KEYS = ("action", *LEVELS, "reason", "debug", "signal_bar_date", "signal_price")
_OLD_KEYS = ("signalBarDate", "signalPrice")
_LIKE_A_LEVEL = re.compile(r"stop|profit|target|^(sl|tp)$", re.IGNORECASE)


class Problem(NamedTuple):
    # A backtest lists each subject once.
    subject: str
    text: str


def to_number(value: Any) -> Optional[float]:
    try:
        number = float(value)
    except (TypeError, ValueError, OverflowError):
        return None
    return number if math.isfinite(number) else None


def _signal_price(decision: Record, bars: List[Record]) -> float:
    price = to_number(decision.get("signal_price", decision.get("signalPrice")))
    if price is not None:
        return price
    named = decision.get("signal_bar_date", decision.get("signalBarDate"))
    namesakes = (bar for bar in reversed(bars) if bar["date"] == named) if named else iter(())
    return next(namesakes, bars[-1])["close"]


def _describe_key(key: Any) -> Problem:
    return Problem(f"key {key}", f'Unknown key "{key}". The keys are {", ".join(KEYS)}.')


def _find_level_problem(
    decision: Record, is_long: bool, price: float, unknown: List[Any]
) -> Optional[Problem]:
    """Without its stop or target, an entry would risk more than the strategy meant."""
    misspelt = [key for key in unknown if _LIKE_A_LEVEL.search(str(key))]
    if misspelt and not all(name in decision for name in LEVELS):
        return _describe_key(misspelt[0])
    for name in LEVELS:
        given = decision.get(name)
        if given is None:
            continue
        level = to_number(given)
        if level is None:
            return Problem(name, f"{name} is {given}, which is no price.")
        belongs_above = is_long == (name == "take_profit")
        if level == price or (level > price) != belongs_above:
            side, kind = "above" if belongs_above else "below", "long" if is_long else "short"
            level, price = whole(round(level, 4)), whole(round(price, 4))
            text = f"{name} {level} must be {side} the price of {price} for a {kind} entry."
            return Problem(name, text)
    return None


def check_decision(
    decision: Record, side: str, bars: List[Record]
) -> Tuple[Record, Optional[Problem]]:
    """Returns the decision to follow, and what is wrong with the one given."""
    action = str(decision.get("action") or "hold").lower()
    if action not in ACTIONS:
        text = f'Unknown action "{action}", taken as hold. The actions are {", ".join(ACTIONS)}.'
        return decision, Problem(f"action {action}", text)

    unknown = [key for key in decision if key not in KEYS and key not in _OLD_KEYS]
    problem = _describe_key(unknown[0]) if unknown else None
    if side != "flat":
        for name in LEVELS:
            if decision.get(name) is not None and to_number(decision[name]) is None:
                text = f"{name} is {decision[name]}, which is no price. The earlier one stays."
                problem = Problem(name, text)
                decision = {key: decision[key] for key in decision if key != name}
    elif action.startswith("enter"):
        price = _signal_price(decision, bars)
        refusal = _find_level_problem(decision, action == "enter_long", price, unknown)
        if refusal:
            refused = refusal._replace(text=f"Entry refused: {refusal.text}")
            return {**decision, "action": "hold"}, refused
    return decision, problem
