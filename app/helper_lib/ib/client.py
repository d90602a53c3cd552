"""The IB API calls that the helper scripts use, as async request-response methods."""

from __future__ import annotations

import time
from datetime import datetime, timezone
from typing import Any, Dict, List, Optional

from .connection import IbConnection, Listener
from .errors import CLIENT_ID_IN_USE, HISTORY_FAILURE, IbError
from .messages import Record
from .pacing import HistoryPacer, shared_ledger
from .requests import encode

Contract = Dict[str, Any]

HISTORY_SECONDS = 60.0

# Added to a client id that is taken. Far apart, since neighbouring ids belong to other helpers.
SPARE_ID_OFFSETS = (0, 1000, 2000, 3000, 4000)


def stock(symbol: str) -> Contract:
    """Returns the contract of a US stock or fund. IB writes BRK.B as BRK B, with a space."""
    return {
        "symbol": symbol.replace(".", " ").replace("-", " "),
        "secType": "STK",
        "exchange": "SMART",
        "currency": "USD",
    }


class IbClient(IbConnection):
    # How far the computer's clock is ahead; None until the connection has been checked.
    clock_ahead_seconds: Optional[int] = None

    async def contract_details(self, contract: Contract) -> List[Record]:
        return await self.ask("contractDetails", contract)

    async def historical_bars(
        self,
        contract: Contract,
        duration: str,
        bar_size: str,
        end: Optional[datetime] = None,
        what_to_show: str = "TRADES",
        regular_hours_only: bool = False,
    ) -> List[Record]:
        """Bars that end at `end` (with its time zone; none: now), oldest first, each with open,
        high, low, close, volume and `time`: the start in epoch seconds, or for bars of a day and
        longer the day as YYYY-MM-DD. An empty list says that IB has none for this time."""
        values = {
            **contract,
            "includeExpired": False,
            "endTime": f"{end.astimezone(timezone.utc):%Y%m%d-%H:%M:%S}" if end else None,
            "barSize": bar_size,
            "duration": duration,
            "useRth": regular_hours_only,
            "whatToShow": what_to_show,
            "dateFormat": 2,
            "keepUpToDate": False,
        }
        if bar_size.endswith("secs"):
            pacer = HistoryPacer(shared_ledger())
            try:
                await pacer.take(repr(sorted(values.items())))
            finally:
                pacer.close()
        try:
            (answer,) = await self.ask("historicalBars", values, HISTORY_SECONDS)
        except IbError as problem:
            if problem.code == HISTORY_FAILURE and "returned no data" in str(problem):
                return []
            raise
        return [{**bar, "time": _bar_time(bar["time"])} for bar in answer["bars"]]

    async def fundamentals(self, contract: Contract, report_type: str) -> str:
        """The report's XML; `report_type` is ReportSnapshot, ReportsFinSummary or another of IB."""
        (answer,) = await self.ask("fundamentals", {**contract, "reportType": report_type})
        return answer["report"]

    async def open_orders(self) -> List[Record]:
        """Returns the open orders of all clients and accounts, including those entered in TWS."""
        return await self.snapshot("allOpenOrders")

    async def own_open_orders(self) -> List[Record]:
        """Returns this client id's open orders. For client id 0, the call also binds the orders
        entered in TWS, which assigns them order ids.
        """
        return await self.snapshot("openOrders")

    async def completed_orders(self) -> List[Record]:
        return await self.snapshot("completedOrders", {"apiOnly": False})

    async def executions(self) -> List[Record]:
        """Returns the fills of all client ids and accounts since midnight in the Gateway's time
        zone. Their commissions reach the listeners.
        """
        return await self.ask("executions", {})

    async def check_alive(self) -> None:
        """The Gateway takes its time from IB, not from the computer."""
        (answer,) = await self.snapshot("currentTime")
        self.clock_ahead_seconds = round(time.time() - answer["time"])

    async def follow_account(self, account: str) -> None:
        """Subscribes the listeners to account values and positions: a snapshot that ends with
        accountDownloadEnd, then each change.
        """
        await self.send(encode("accountUpdates", {"subscribe": True, "account": account}))

    async def follow_daily_pnl(self, account: str, listener: Listener) -> None:
        await self.start_stream("dailyPnL", {"account": account}, listener)

    async def follow_position_pnl(self, account: str, conId: int, listener: Listener) -> None:
        await self.start_stream("positionPnL", {"account": account, "conId": conId}, listener)

    async def follow_quotes(self, contract: Contract, listener: Listener) -> int:
        values = {
            **contract,
            "genericTicks": "318",  # adds the last price of the regular session
            "snapshot": False,
            "regulatorySnapshot": False,
        }
        return await self.start_stream("quotes", values, listener)

    async def follow_bars(self, contract: Contract, listener: Listener) -> int:
        """Bars of 5 seconds, in and outside regular hours."""
        values = {**contract, "barSize": 5, "whatToShow": "TRADES", "useRth": False}
        return await self.start_stream("realtimeBars", values, listener)


def _bar_time(text: str) -> object:
    return f"{text[:4]}-{text[4:6]}-{text[6:]}" if len(text) == 8 else int(text)


async def connect_with_free_id(host: str, port: int, client_id: int) -> IbClient:
    """Connects under any free client id. The Gateway reserves a closed connection's id for a few
    seconds, so spare ids are tried when the given one is taken.
    """
    for offset in SPARE_ID_OFFSETS:
        client = IbClient(host, port, client_id + offset)
        try:
            await client.open()
            return client
        except IbError as problem:
            if problem.code != CLIENT_ID_IN_USE:
                raise
            refusal = problem
    raise refusal
