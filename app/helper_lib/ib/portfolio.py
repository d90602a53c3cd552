"""An account as one connection reports it: values, open positions and daily P&L."""

from __future__ import annotations

import asyncio
from contextlib import suppress
from functools import partial
from typing import Callable, Dict, List, Optional, Tuple

from .client import IbClient
from .contracts import Contracts
from .errors import IbError
from .messages import Record
from .position import PositionSize
from .wire import read_number

DOWNLOAD_SECONDS = 6.0
FIRST_PNL_SECONDS = 1.0

# Our name -> IB's.
_FIGURES = {
    "netLiquidation": "NetLiquidation",
    "priorDayNetLiquidation": "PreviousDayEquityWithLoanValue",
    "buyingPower": "BuyingPower",
    "cashBalance": "TotalCashValue",
    "realizedPnL": "RealizedPnL",
    "unrealizedPnL": "UnrealizedPnL",
    "availableFunds": "AvailableFunds",
    "excessLiquidity": "ExcessLiquidity",
}


class Portfolio:
    """`on_changed` is called when a position's quantity changes, but not when its price does.

    The positions that the Gateway reports first include all fills up to then. Later ones of shares
    count at once. For anything else the reported positions alone count: an exchange of currencies, for
    one, may never appear there.
    """

    def __init__(
        self, account: str, contracts: Contracts, on_changed: Callable[[], None]
    ) -> None:
        self._account = account
        self._contracts = contracts
        self._on_changed = on_changed
        self._values: Dict[str, Tuple[str, str]] = {}
        # In the base currency. IB tells it once the account has something in dollars.
        self._dollar_rate: Optional[float] = None
        self._positions: Dict[int, Record] = {}
        self._sizes: Dict[int, PositionSize] = {}
        self._is_downloaded = asyncio.Event()
        self._knows_fills = False
        self._has_pnl = asyncio.Event()
        self._pnl: Record = {}
        # By contract id. For US shares it is computed from prices instead.
        self._daily_results: Dict[int, Optional[float]] = {}

    async def follow(self, client: IbClient) -> None:
        """Subscribes to the account, and waits until its values and positions are complete."""
        await client.follow_account(self._account)
        await client.follow_daily_pnl(self._account, self._hear_pnl)
        try:
            await asyncio.wait_for(self._is_downloaded.wait(), DOWNLOAD_SECONDS)
        except asyncio.TimeoutError:
            raise IbError("IB Gateway does not tell the account's values.") from None
        with suppress(asyncio.TimeoutError):  # it may arrive later
            await asyncio.wait_for(self._has_pnl.wait(), FIRST_PNL_SECONDS)

    def on_message(self, name: str, record: Record) -> None:
        if name == "accountValue":
            # Newly installed Gateways put this prefix before the per-currency values.
            key, currency = record["key"].removeprefix("$LEDGER-"), record["currency"]
            # Some figures come once per currency, and once for all in the base currency.
            if (key, currency) == ("ExchangeRate", "USD"):
                self._dollar_rate = read_number(record["value"])
            elif currency == "BASE" or self._values.get(key, ("", ""))[1] != "BASE":
                self._values[key] = (record["value"], currency)
        elif name == "portfolioValue":
            self._contracts.note(record)
            self._positions[record["conId"]] = record
            if self._is_downloaded.is_set():
                self._change_size(record["conId"], lambda size: size.report(record["position"]))
            else:
                self._sizes[record["conId"]] = PositionSize(record["position"])
        elif name == "accountDownloadEnd":
            self._is_downloaded.set()
            self._on_changed()

    def settle(self) -> None:
        """Call it when all fills of the day are known."""
        self._knows_fills = True
        for size in self._sizes.values():
            size.settle()

    def add_fill(self, fill: Record, shares: float) -> None:
        """Takes the shares of a fill that wasn't known yet, or by which it has been corrected."""
        if fill["secType"] != "STK" or not (self._knows_fills and self._is_downloaded.is_set()):
            return
        if not self._positions.get(fill["conId"], {}).get("position"):
            price = {"marketPrice": fill["price"], "averageCost": fill["price"]}
            results = {"marketValue": 0, "unrealizedPnL": 0, "realizedPnL": 0}
            self._positions[fill["conId"]] = {**fill, **price, **results, "position": 0}
        self._change_size(fill["conId"], lambda size: size.fill(shares))

    def _change_size(self, contract_id: int, change: Callable[[PositionSize], None]) -> None:
        size = self._sizes.setdefault(contract_id, PositionSize(0))
        before = size.shares
        change(size)
        if size.shares != before:
            self._on_changed()

    def _hear_pnl(self, name: str, record: Record) -> None:
        if name == "dailyPnL":
            self._pnl = record
        self._has_pnl.set()

    def held(self) -> List[Record]:
        """The Gateway's last message about each open position."""
        return [one for key, one in self._positions.items() if self._sizes[key].shares]

    def held_shares(self) -> Dict[str, List[float]]:
        """Returns the size and the average cost of each open position, by contract id."""
        return {
            str(one["conId"]): [self._sizes[one["conId"]].shares, one["averageCost"]]
            for one in self.held()
        }

    async def follow_instruments(self, client: IbClient) -> None:
        """Subscribes to the daily P&L of positions in anything but US shares."""
        for one in self.held():
            contract = one["conId"]
            if contract in self._daily_results or "instrument" not in self._contracts.describe(one):
                continue
            self._daily_results[contract] = None
            listener = partial(self._hear_daily_result, contract)
            await client.follow_position_pnl(self._account, contract, listener)

    def _hear_daily_result(self, contract: int, _: str, record: Record) -> None:
        self._daily_results[contract] = record.get("dailyPnL")

    def contract_of(self, symbol: str) -> Optional[int]:
        """Returns the contract id of a US share that is held."""
        canonical = symbol.replace("-", ".")
        for one in self.held():
            if self._contracts.describe(one) == {"symbol": canonical}:
                return int(one["conId"])
        return None

    def snapshot(self) -> Record:
        """Look up the contracts of `held` before."""
        positions = [self._position(one, self._sizes[one["conId"]].shares) for one in self.held()]
        daily, realized = self._pnl.get("dailyPnL"), self._pnl.get("realizedPnL")
        return {
            "success": True,
            "positions": positions,
            "count": len(positions),
            **{ours: self._figure(theirs) for ours, theirs in _FIGURES.items()},
            "baseCurrency": self._currency,
            "dollarRate": 1 if self._currency == "USD" else self._dollar_rate,
            "dailyPnL": daily,
            # Sent every second, while the positions' prices can be three minutes old.
            "dailyPnLSource": None if daily is None else "live",
            "dailyRealizedPnL": realized,
            "dailyUnrealizedPnL": (
                None if daily is None or realized is None else round(daily - realized, 2)
            ),
            "accountId": self._account,
        }

    def _position(self, record: Record, shares: float) -> Record:
        described = self._contracts.describe(record)
        value, unrealized = record["marketValue"], record["unrealizedPnL"]
        cost = record["averageCost"]
        if shares != record["position"]:
            # Until the portfolio's next message, a second or two later.
            if "instrument" in described:
                value = unrealized = cost = None  # only IB knows what a contract is worth
            else:
                value = record["marketPrice"] * shares
                # A short position that has become a long one has another cost.
                cost = cost if shares * record["position"] >= 0 else None
                unrealized = (
                    None if cost is None else round((record["marketPrice"] - cost) * shares, 2)
                )
        return {
            **described,
            "position": shares,
            "marketPrice": record["marketPrice"],
            "marketValue": value,
            "averageCost": cost,
            "unrealizedPnL": unrealized,
            "realizedPnL": record["realizedPnL"],
            "dailyPnL": self._daily_result_of(record),
            "account": self._account,
            "openTime": None,
        }

    @property
    def _currency(self) -> str:
        return self._values.get("NetLiquidation", ("", "USD"))[1]

    def _daily_result_of(self, position: Record) -> Optional[float]:
        """IB doesn't say whether it is in the contract's currency or in the account's."""
        is_clear = position["currency"] == self._currency
        return self._daily_results.get(position["conId"]) if is_clear else None

    def _figure(self, key: str) -> Optional[float]:
        return read_number(self._values.get(key, ("", ""))[0])

