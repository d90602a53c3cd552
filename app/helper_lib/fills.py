"""The fill record, common to all sources."""

from __future__ import annotations

from collections import Counter
from datetime import datetime
from typing import Any, Callable, Iterable, List, Mapping, NamedTuple, Optional, Tuple, TypeVar

from .instruments import trade_symbol

Record = TypeVar("Record")

DOLLARS = "USD"
# The id of a fill begins with it if nobody saw the fill: it has the price of its order.
ESTIMATE = "estimate-"
# Why a fill is left out: all reports are in dollars.
NOT_IN_DOLLARS = "not in dollars"


class Fill(NamedTuple):
    id: str
    order_id: str
    symbol: str
    # Below 0 for a sale.
    quantity: float
    price: float
    # Negative for a cost; None until the broker reports it.
    commission: Optional[float]
    # Realized P&L, net of commission.
    realized: float
    # Epoch milliseconds.
    time: int
    # The value of a quantity of 1 at a price of 1: 100 for most options.
    multiplier: float = 1


class LeftOut(Exception):
    """A fill is skipped. Skips are counted by message, so messages contain no details."""


def read_fills(
    records: Iterable[Record], read: Callable[[Record], Fill]
) -> Tuple[List[Fill], "Counter[str]"]:
    fills: List[Fill] = []
    left_out: "Counter[str]" = Counter()
    for one in records:
        try:
            fills.append(read(one))
        except LeftOut as reason:
            left_out[str(reason)] += 1
    return fills, left_out


def read_execution(execution: Mapping[str, Any]) -> Fill:
    """Parses an execution from a broker's API, where commissions are positive."""
    instrument = execution.get("instrument")
    if instrument and instrument["currency"] != DOLLARS:
        raise LeftOut(NOT_IN_DOLLARS)
    try:
        time = datetime.fromisoformat(execution["execTime"].replace("Z", "+00:00"))
        quantity = float(execution["quantity"])
        commission = execution.get("commission")
        # A reset simulation account restarts its order and fill ids.
        account = f"{execution['epochId']}/" if execution.get("epochId") else ""
        return Fill(
            id=account + execution["execId"],
            order_id=f"{account}{execution['orderId']}" if execution.get("orderId") else "",
            symbol=_symbol_of(instrument) if instrument else execution["symbol"],
            quantity={"BUY": quantity, "SELL": -quantity}[execution["action"]],
            price=float(execution["price"]),
            commission=None if commission is None else 0 - float(commission),
            realized=float(execution.get("realizedPnL") or 0),
            time=round(time.timestamp() * 1000),
            multiplier=instrument["multiplier"] if instrument else 1,
        )
    except (AttributeError, KeyError, TypeError, ValueError):
        raise LeftOut("not readable") from None


def _symbol_of(instrument: Mapping[str, Any]) -> str:
    is_share = instrument["securityType"] == "STK"
    return trade_symbol(instrument["name"], (is_share and instrument["exchange"]) or "")
