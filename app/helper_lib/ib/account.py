"""The account as the Gateway reports it: values, open positions and daily P&L."""

from __future__ import annotations

from typing import Callable, Dict, Optional, Tuple

from .client import symbol_of
from .messages import Record
from .wire import read_number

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


class AccountView:
    """`on_positions_changed` fires when a quantity changes, but not on price changes."""

    def __init__(self, account: str, on_positions_changed: Callable[[], None]) -> None:
        self.account = account
        self._on_positions_changed = on_positions_changed
        self._values: Dict[str, Tuple[str, str]] = {}
        self._positions: Dict[int, Record] = {}
        self._pnl: Record = {}

    def hear(self, name: str, record: Record) -> None:
        if record.get("account") != self.account:
            return
        if name == "accountValue":
            # Newly installed Gateways put this prefix before the per-currency values.
            key, currency = record["key"].removeprefix("$LEDGER-"), record["currency"]
            # Some figures come once per currency, and once for all in the base currency.
            if currency == "BASE" or self._values.get(key, ("", ""))[1] != "BASE":
                self._values[key] = (record["value"], currency)
        elif name == "portfolioValue":
            before = self._positions.get(record["conId"])
            self._positions[record["conId"]] = record
            if not before or before["position"] != record["position"]:
                self._on_positions_changed()

    def hear_pnl(self, name: str, record: Record) -> None:
        if name == "dailyPnL":
            self._pnl = record

    def snapshot(self) -> Record:
        positions = [
            {
                "symbol": symbol_of(one),
                "position": one["position"],
                "marketPrice": one["marketPrice"],
                "marketValue": one["marketValue"],
                "averageCost": one["averageCost"],
                "unrealizedPnL": one["unrealizedPnL"],
                "realizedPnL": one["realizedPnL"],
                "account": self.account,
                "openTime": None,
            }
            for one in self._positions.values()
            if one["position"]
        ]
        daily, realized = self._pnl.get("dailyPnL"), self._pnl.get("realizedPnL")
        return {
            "success": True,
            "positions": positions,
            "count": len(positions),
            **{ours: self._figure(theirs) for ours, theirs in _FIGURES.items()},
            "baseCurrency": self._values.get("NetLiquidation", ("", "USD"))[1],
            "dailyPnL": daily,
            "dailyRealizedPnL": realized,
            "dailyUnrealizedPnL": (
                None if daily is None or realized is None else round(daily - realized, 2)
            ),
            "accountId": self.account,
        }

    def _figure(self, key: str) -> Optional[float]:
        return read_number(self._values.get(key, ("", ""))[0])
