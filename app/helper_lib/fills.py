"""What is known of a fill, whoever tells it."""

from __future__ import annotations

from collections import Counter
from datetime import datetime
from typing import Any, Callable, Iterable, List, Mapping, NamedTuple, Optional, Tuple, TypeVar

Told = TypeVar("Told")


class Fill(NamedTuple):
    id: str
    order_id: str
    symbol: str
    # Below 0 for a sale.
    quantity: float
    price: float
    # Below 0 for a cost; None while the broker hasn't told it.
    commission: Optional[float]
    # With the commission taken off.
    realized: float
    # Milliseconds since 1970.
    time: int


class LeftOut(Exception):
    """Why a fill can't be kept. Equal reasons are counted, so they name no particulars."""


def read_fills(
    told: Iterable[Told], read: Callable[[Told], Fill]
) -> Tuple[List[Fill], "Counter[str]"]:
    fills: List[Fill] = []
    left_out: "Counter[str]" = Counter()
    for one in told:
        try:
            fills.append(read(one))
        except LeftOut as reason:
            left_out[str(reason)] += 1
    return fills, left_out


def read_execution(execution: Mapping[str, Any]) -> Fill:
    """As the brokers' APIs tell it: there a commission is above 0."""
    try:
        time = datetime.fromisoformat(execution["execTime"].replace("Z", "+00:00"))
        quantity = float(execution["quantity"])
        commission = execution.get("commission")
        # A demo account that begins anew numbers its orders and fills from the start again.
        account = f"{execution['epochId']}/" if execution.get("epochId") else ""
        return Fill(
            id=account + execution["execId"],
            order_id=f"{account}{execution['orderId']}" if execution.get("orderId") else "",
            symbol=execution["symbol"],
            quantity={"BUY": quantity, "SELL": -quantity}[execution["action"]],
            price=float(execution["price"]),
            commission=None if commission is None else 0 - float(commission),
            realized=float(execution.get("realizedPnL") or 0),
            time=round(time.timestamp() * 1000),
        )
    except (AttributeError, KeyError, TypeError, ValueError):
        raise LeftOut("not readable") from None
