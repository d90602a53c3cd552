"""Holds the connections to IB Gateway for the server, which talks to it in JSON lines.

Standard input:  {"requestId": "req_1_1700000000000", "action": "read_account", ...parameters}
Standard output: {"requestId": ..., "data": {...}}      the reply; `success` false with `error`
                                                        when IB or the connection refuses
                 {"requestId": ..., "error": "..."}     a malformed command
                 {"event": "broker_update"}             an order, a fill or a position has changed

| action              | parameters                            | data                                |
| ping                |                                       | connected                           |
| get_account         |                                       | accountId                           |
| read_account        | account                               | account figures and positions,      |
|                     |                                       | trades: orders and today's fills    |
| get_executions_since| account?, sinceTime?, overlapSeconds? | executions, count                   |
| submit_manual_order | account, payload, timeout in seconds  | orders, the parent first; warnings  |
| modify_order        | account, orderId, price?, quantity?   | order                               |
| cancel_order        | account, orderId                      | status                              |

`account` is the number of the account that a command is meant for. While the Gateway is logged in to
another one, the command fails, and nothing is sent.

Order ids: the orders that this service places use IB's order id. All others (another program's,
or entered in TWS) use their permanent id, negated, since IB's order ids repeat from client to
client. modify_order and cancel_order accept both.

An order is sent once and never retried. If its outcome is unknown, the error says so. The service
exits when its standard input closes. Standard error logs why a connection was lost.
"""

import argparse
import asyncio
import os
import sys
from datetime import datetime, timedelta, timezone
from typing import Any, Dict, Optional, Set, Tuple

from helper_lib.fills import ESTIMATE
from helper_lib.ib.desk import TradingDesk
from helper_lib.ib.errors import IbError
from helper_lib.json_lines import read_lines, write_line

# Changes come in bursts: a fill updates an order, an execution and a position.
PUSH_DELAY_SECONDS = 0.1

Record = Dict[str, Any]


class Service:
    def __init__(self, host: str, port: int, client_ids: Tuple[int, int, int]) -> None:
        self._desk = TradingDesk(
            host, port, client_ids, self._push_soon, self._log_error_once, data_folder()
        )
        self._is_push_due = False
        self._told = ""
        self._actions = {
            "ping": lambda _: self._desk.ping(),
            "get_account": lambda _: self._desk.account(),
            "read_account": lambda one: self._desk.read(one["account"]),
            "get_executions_since": self._executions_since,
            "submit_manual_order": lambda one: self._desk.submit(
                one["account"], one["payload"], float(one.get("timeout") or 15)
            ),
            "modify_order": lambda one: self._desk.modify(
                one["account"], int(one["orderId"]), one.get("price"), one.get("quantity")
            ),
            "cancel_order": lambda one: self._desk.cancel(one["account"], int(one["orderId"])),
        }

    async def carry_out(self, command: Record) -> None:
        try:
            action = self._actions.get(str(command.get("action")))
            if not action:
                raise ValueError(f"Unknown action {command.get('action')}.")
            answer: Record = {"data": await action(command)}
            self._told = ""
        except IbError as problem:
            answer = {"data": problem.to_reply()}
        except Exception as fault:
            answer = {"error": f"{command.get('action')}: {fault!r}"}
        write_line({"requestId": command.get("requestId"), **answer})

    async def _executions_since(self, command: Record) -> Record:
        fills = await self._desk.executions(command.get("account"))
        if command.get("sinceTime"):
            since = datetime.fromisoformat(command["sinceTime"].replace("Z", "+00:00"))
            since -= timedelta(seconds=float(command.get("overlapSeconds") or 0))
            earliest = f"{since.astimezone(timezone.utc):%Y-%m-%dT%H:%M:%SZ}"
            # An estimate comes after a sync of its time.
            fills = [
                one
                for one in fills
                if one["execTime"] >= earliest or one["execId"].startswith(ESTIMATE)
            ]
        return {"success": True, "executions": fills, "count": len(fills)}

    def _push_soon(self) -> None:
        if not self._is_push_due:
            asyncio.get_running_loop().call_later(PUSH_DELAY_SECONDS, self._push)
        self._is_push_due = True

    def _push(self) -> None:
        self._is_push_due = False
        write_line({"event": "broker_update"})

    def _log_error_once(self, problem: IbError) -> None:
        """Logs each reason once, not on every reconnect attempt."""
        if str(problem) != self._told:
            self._told = str(problem)
            print(self._told, file=sys.stderr, flush=True)


def data_folder() -> Optional[str]:
    root = os.environ.get("QELT_DATA_ROOT")
    return os.path.join(root, "data") if root else None


async def main() -> None:
    parser = argparse.ArgumentParser()
    parser.add_argument("--host", default="127.0.0.1")
    parser.add_argument("--port", type=int, required=True)
    parser.add_argument("--client-id", type=int, required=True)
    parser.add_argument("--submit-client-id", type=int, required=True)
    parser.add_argument("--cancel-client-id", type=int, required=True)
    options = parser.parse_args()
    client_ids = (options.client_id, options.submit_client_id, options.cancel_client_id)
    service = Service(options.host, options.port, client_ids)

    running: Set["asyncio.Task[None]"] = set()
    async for command in read_lines():
        task = asyncio.create_task(service.carry_out(command))
        running.add(task)
        task.add_done_callback(running.discard)


if __name__ == "__main__":
    asyncio.run(main())
