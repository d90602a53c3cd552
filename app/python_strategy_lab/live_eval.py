"""Asks a deployed strategy about the newest closed bar.

While it holds a position, it is first asked about every earlier bar on which nobody has decided, as
after a night: an exit that fell due meanwhile is the decision. Entries are never caught up.

Reads a request from standard input, as `runner/live-eval.ts` writes it, and prints {ok, decidedUntil,
levels, exit, decision, problem, error}.
"""

from __future__ import annotations

import json
import os
import sys
import time
from typing import Any, Dict

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.strategy_lab.replay import bracket_exit, entry_quantity
from helper_lib.strategy_lab.reply import LabError, reply_and_exit
from helper_lib.strategy_lab.schedule import Schedule
from helper_lib.strategy_lab.strategy import Strategy


# What a request needn't say: only the newest bar counts, whatever its age.
NEWEST_ALONE = {
    "symbol": "",
    "barSize": "1 min",
    "decidedUntil": "~",
    "isForced": True,
    "isModelled": False,
    "maxAgeSecs": 0,
    "now": 0,
    "maxSeconds": 0,
}


def evaluate() -> Dict[str, Any]:
    started_at = time.monotonic()
    request = {**NEWEST_ALONE, **json.load(sys.stdin)}
    bars, position, params = (request[key] for key in ("bars", "position", "params"))
    schedule = Schedule(request["symbol"], request["barSize"], params)
    strategy = Strategy(request["strategyPath"], params, schedule)
    is_held, now = position["side"] != "flat", request["now"]
    levels: Dict[str, Any] = {}

    def reply(bar: Dict[str, Any], **result: Any) -> Dict[str, Any]:
        return {"decidedUntil": bar["date"], "levels": levels, **result}

    for bar in bars:
        strategy.add_bar(bar)
        is_newest = bar is bars[-1]
        is_forced = is_newest and request["isForced"]
        is_undecided = is_held and bar["date"] > request["decidedUntil"]
        if not (is_newest or is_undecided):
            continue
        possible_from, entries_until = schedule.live_span(bar, request["maxAgeSecs"])
        is_due = is_forced or possible_from <= now and (is_undecided or now <= entries_until)
        if is_undecided and is_due:
            position["bars_held"] += 1
            # Without a broker, nobody else closes the position at its stop or target.
            level_reached = request["isModelled"] and bracket_exit(position, bar)
            if level_reached:
                price, reason = level_reached
                return reply(bar, exit={"price": price, "reason": reason})
        if not (is_due and (is_forced or schedule.decides_on(bar))):
            continue
        try:
            decision, problem = strategy.decide(dict(position))
        except LabError:
            # Later bars must not wait for one that the strategy can't read.
            if is_newest:
                raise
            continue
        if is_held and decision.action != "exit":
            levels.update(decision.levels)
            position.update(levels)
        if is_newest or decision.action == "exit":
            quantity = entry_quantity(params, decision.signal_price)
            result = {**decision._asdict(), "quantity": quantity}
            return reply(bar, decision=result, problem=problem and problem.text)
        if time.monotonic() - started_at > request["maxSeconds"]:
            return reply(bar)
    return reply(bars[-1])


if __name__ == "__main__":
    reply_and_exit(evaluate)
