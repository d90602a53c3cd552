"""Evaluates a deployed strategy once.

Reads {strategyPath, bars, position, params} from standard input and prints {ok, decision, error}.
"""

from __future__ import annotations

import json
import os
import sys
from typing import Any, Dict

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.strategy_lab.reply import reply_and_exit
from helper_lib.strategy_lab.strategy import Strategy


def evaluate_once() -> Dict[str, Any]:
    request = json.load(sys.stdin)
    strategy = Strategy(request["strategyPath"], request["params"])
    for bar in request["bars"]:
        strategy.add_bar(bar)
    return {"decision": strategy.decide(request["position"])}


if __name__ == "__main__":
    reply_and_exit(evaluate_once)
