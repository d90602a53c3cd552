"""Evaluates a deployed strategy once.

Reads {strategyPath, bars, position, params, gate, watchesLevels} from standard input and prints
{ok, decision, problem, isOver, exit, error}.
"""

from __future__ import annotations

import json
import os
import sys
from typing import Any, Dict

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.strategy_lab.replay import bracket_exit
from helper_lib.strategy_lab.reply import reply_and_exit
from helper_lib.strategy_lab.schedule import Schedule
from helper_lib.strategy_lab.strategy import Strategy


def evaluate_once() -> Dict[str, Any]:
    request = json.load(sys.stdin)
    bars, position, params = (request[key] for key in ("bars", "position", "params"))
    gate = request.get("gate")
    if gate:
        schedule = Schedule(gate["symbol"], gate["barSize"], params)
        if not schedule.is_due(bars[-1], gate["now"], gate["maxAgeSecs"]):
            return {"isOver": True}
    # Without a broker, nobody else closes the position at its stop or target.
    if request.get("watchesLevels") and position["entry_date"] != bars[-1]["date"]:
        level_reached = bracket_exit(position, bars[-1])
        if level_reached:
            price, reason = level_reached
            return {"exit": {"price": price, "reason": reason}}

    strategy = Strategy(request["strategyPath"], params)
    for bar in bars:
        strategy.add_bar(bar)
    decision, problem = strategy.decide(position)
    return {"decision": decision or None, **({"problem": problem.text} if problem else {})}


if __name__ == "__main__":
    reply_and_exit(evaluate_once)
