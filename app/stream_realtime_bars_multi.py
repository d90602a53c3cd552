"""Follows the live prices of many symbols at IB for the server, which talks to it in JSON lines.

Standard input:  {"action": "subscribe" or "unsubscribe", "symbol": "AAPL"}
Standard output: {"type": "subscribed" or "unsubscribed", "symbol"}
                 {"type": "tick", "symbol", "date", "last_price", ...}
                 {"type": "bar", "symbol", "date", "open", "high", "low", "close", "volume", ...}
                 {"type": "stalled", "symbol", "message"}  until its next tick or bar
                 {"type": "error", "message", "symbol"}  without a symbol: the connection is lost

A lost connection is reopened, and each symbol is confirmed again. It runs until it is killed
or its standard input ends. The server treats any text on standard error as the end of the stream,
except for notices of a changed client id.
"""

import argparse
import asyncio
import os
import sys
from typing import Any, Dict, Optional, Set

from helper_lib.ib import IbClient, IbError, IbNotConnected, IbSession
from helper_lib.ib.client import SPARE_ID_OFFSETS
from helper_lib.ib.errors import CLIENT_ID_IN_USE, CONNECTIVITY_LOST, DATA_FARM_BROKEN
from helper_lib.ib.live_symbol import Subscription
from helper_lib.ib.pacing import HistoryPacer
from helper_lib.json_lines import read_lines, write_line

Line = Dict[str, Any]


class Stream:
    def __init__(self, host: str, port: int, client_id: int) -> None:
        self._symbols: Dict[str, Optional[Subscription]] = {}
        self._client: Optional[IbClient] = None
        self._spare_ids = [client_id + offset for offset in SPARE_ID_OFFSETS[1:]]
        self._told = ""
        # 5-second bar subscriptions are paced like history requests; ticks fill in meanwhile.
        self._bars_pacer = HistoryPacer()
        self._awaiting_bars: asyncio.Queue[Subscription] = asyncio.Queue()
        self._has_room_for_bars = True
        self._making_room: Set[asyncio.Task[None]] = set()
        self._starting_bars = asyncio.create_task(self._start_bars())
        self._session = IbSession(host, port, client_id, self._connected, self._lost)

    async def carry_out(self, command: Line) -> None:
        symbol = command["symbol"]
        try:
            if command["action"] == "unsubscribe":
                running = self._symbols.pop(symbol, None)
                write_line({"type": "unsubscribed", "symbol": symbol})
                if running:
                    await running.stop()
            else:
                self._symbols.setdefault(symbol)
                await self._follow(symbol)
        except IbNotConnected:
            pass  # the next connection subscribes to all symbols wanted by then

    async def _follow(self, symbol: str) -> None:
        if self._client and symbol in self._symbols and not self._symbols[symbol]:
            subscription = self._symbols[symbol] = Subscription(
                symbol, self._client, self._awaiting_bars.put_nowait, self._make_room_soon
            )
            await subscription.start()

    async def _connected(self, client: IbClient) -> None:
        self._client = client
        self._told = ""
        client.listeners.add(self._handle_gateway_event)
        for symbol in list(self._symbols):
            await self._follow(symbol)

    def _handle_gateway_event(self, name: str, record: Line) -> None:
        if name != "error":
            return
        if record["code"] == CONNECTIVITY_LOST:
            write_line({"type": "error", "message": f"Not connected to IB: {record['message']}"})
        if record["code"] in (CONNECTIVITY_LOST, DATA_FARM_BROKEN):
            for subscription in filter(None, self._symbols.values()):
                subscription.doubt(record["message"])

    def _lost(self, problem: IbError) -> None:
        self._client = None
        self._symbols = dict.fromkeys(self._symbols)
        if problem.code == CLIENT_ID_IN_USE:
            self._change_id(problem)
        elif str(problem) != self._told:  # once, not on every reconnect attempt
            self._told = str(problem)
            write_line({"type": "error", "message": self._told})

    def _change_id(self, problem: IbError) -> None:
        if not self._spare_ids:
            os._exit(1)  # the server starts it again with another id
        self._session.client_id = self._spare_ids.pop(0)
        notice = f"{problem} Retrying with client_id {self._session.client_id}."
        print(notice, file=sys.stderr, flush=True)

    def _make_room_soon(self, refused: Subscription) -> None:
        task = asyncio.create_task(self._make_room(refused))
        self._making_room.add(task)
        task.add_done_callback(self._making_room.discard)

    async def _make_room(self, refused: Subscription) -> None:
        """A bar subscription uses a market-data line in addition to its symbol's quotes. Quotes for
        another symbol take priority, since bars can also be built from ticks.
        """
        self._has_room_for_bars = False
        try:
            for subscription in list(self._symbols.values()):
                if subscription:
                    await subscription.stop_bars()
            if refused in self._symbols.values():
                await refused.start()
        except IbNotConnected:
            pass  # the next connection resubscribes to all symbols

    async def _start_bars(self) -> None:
        while True:
            subscription = await self._awaiting_bars.get()
            while self._has_room_for_bars and subscription in self._symbols.values():
                wait = self._bars_pacer.claim(subscription.symbol)
                if wait:
                    await asyncio.sleep(wait)
                    continue
                try:
                    await subscription.start_bars()
                except IbNotConnected:
                    pass  # the next connection creates a new subscription
                break


async def main() -> None:
    parser = argparse.ArgumentParser()
    parser.add_argument("--host", default="127.0.0.1")
    parser.add_argument("--port", type=int, required=True)
    parser.add_argument("--client_id", type=int, required=True)
    parser.add_argument("--extended_hours", action="store_true", help="always included")
    options = parser.parse_args()
    stream = Stream(options.host, options.port, options.client_id)
    async for command in read_lines():
        await stream.carry_out(command)


if __name__ == "__main__":
    asyncio.run(main())
