"""Evaluates a deployed strategy once.

Reads {strategyPath, bars, position, params, symbol, barSize, gate, levelsCheckedUntil} from standard
input and prints {ok, decision, problem, isOver, exit, error}.
"""

from __future__ import annotations

import json
import os
import sys
from typing import Any, Dict

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.strategy_lab.replay import bracket_exit, entry_quantity
from helper_lib.strategy_lab.reply import reply_and_exit
from helper_lib.strategy_lab.schedule import Schedule
from helper_lib.strategy_lab.strategy import Strategy


def evaluate_once() -> Dict[str, Any]:
    request = json.load(sys.stdin)
    bars, position, params = (request[key] for key in ("bars", "position", "params"))
    schedule = Schedule(request.get("symbol") or "", request.get("barSize") or "1 min", params)
    # Without a broker, nobody else closes the position at its stop or target.
    checked_until = request.get("levelsCheckedUntil") or bars[-1]["date"]
    for bar in bars:
        level_reached = bar["date"] > checked_until and bracket_exit(position, bar)
        if level_reached:
            price, reason = level_reached
            return {"exit": {"price": price, "reason": reason, "barDate": bar["date"]}}

    gate = request.get("gate")
    if gate and not schedule.is_due(bars[-1], gate["now"], gate["maxAgeSecs"]):
        return {"isOver": True}

    strategy = Strategy(request["strategyPath"], params, schedule)
    for bar in bars:
        strategy.add_bar(bar)
    decision, problem = strategy.decide(position)
    quantity = entry_quantity(params, decision.signal_price)
    return {
        "decision": {**decision._asdict(), "quantity": quantity},
        "problem": problem and problem.text,
    }


if __name__ == "__main__":
    reply_and_exit(evaluate_once)
