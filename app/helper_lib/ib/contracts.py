"""Tells US shares from everything else that an account can hold.

`AAPL` is also the symbol of the share's lines in Toronto and London, and some of those trade in
dollars too. Only the exchange on which a contract is listed tells them apart.
"""

from __future__ import annotations

import asyncio
from typing import Callable, Dict, Iterable, List

from ..instruments import is_us_exchange
from .client import Contract, IbClient, stock
from .errors import NO_SUCH_CONTRACT, IbError
from .messages import Record


_PRICED_IN_PERCENT = ("BOND", "BILL")


class Contracts:
    def __init__(self) -> None:
        # By contract id; empty if IB no longer knows the contract.
        self._exchanges: Dict[int, str] = {}

    def note(self, record: Record) -> None:
        """Takes a message that says where its contract is listed. Those of orders and fills have
        the exchange that they were sent to instead.
        """
        if record["primaryExchange"]:
            self._exchanges[record["conId"]] = record["primaryExchange"]

    async def look_up(self, client: IbClient, read: Callable[[], Iterable[Record]]) -> None:
        """Call it right before `describe`: asks IB about the contracts that it hasn't told yet.
        `read` is called again for the records that arrive meanwhile.
        """
        while ids := {one["conId"] for one in read() if _is_dollar_share(one)} - set(self._exchanges):
            await asyncio.gather(*(self._ask(client, one) for one in ids))

    async def _ask(self, client: IbClient, contract_id: int) -> None:
        found = await _find(client, {"conId": contract_id})
        self._exchanges[contract_id] = found[0]["primaryExchange"] if found else ""

    async def find_us_share(self, client: IbClient, symbol: str) -> int:
        """Returns its contract id, without which IB could take another listing in dollars."""
        for one in await _find(client, stock(symbol)):
            self.note(one)
            if self._is_us_share(one):
                return int(one["conId"])
        raise IbError("IB_NOT_A_US_SHARE", symbol=symbol)

    def describe(self, record: Record) -> Record:
        """Returns the `symbol` and `instrument` of a position, order or fill."""
        symbol = str(record["symbol"]).replace(" ", ".").upper()
        if self._is_us_share(record):
            return {"symbol": symbol}
        if record["secType"] == "CRYPTO":
            return {"symbol": f'{symbol}-{record["currency"]}'}
        instrument = {
            # IB pads the names of options to a fixed width.
            "name": " ".join(record["localSymbol"].split()) or symbol,
            "securityType": record["secType"],
            "currency": record["currency"],
            "exchange": self._exchanges.get(record["conId"]) or None,
            "multiplier": (
                0.01
                if record["secType"] in _PRICED_IN_PERCENT
                else float(record.get("multiplier") or 1)
            ),
        }
        return {"symbol": f'{symbol}={record["conId"]}', "instrument": instrument}

    def _is_us_share(self, record: Record) -> bool:
        return _is_dollar_share(record) and is_us_exchange(self._exchanges.get(record["conId"], ""))


async def _find(client: IbClient, contract: Contract) -> List[Record]:
    try:
        return await client.contract_details(contract)
    except IbError as problem:
        if problem.code != NO_SUCH_CONTRACT:
            raise
        return []


def is_combination(record: Record) -> bool:
    """Whether it is about several contracts at once, such as a spread of options."""
    return bool(record["secType"] == "BAG")


def _is_dollar_share(record: Record) -> bool:
    return record["secType"] == "STK" and record["currency"] == "USD"
