"""An account's orders and fills, gathered from all our connections, as the app's records."""

from __future__ import annotations

import time
from typing import Callable, Dict, List, Optional

from ..eastern_time import eastern_date, eastern_instant
from ..fills import ESTIMATE

from .contracts import Contracts
from .errors import IbError
from .messages import Record
from .times import iso_time, read_time


# An open order that IB calls inactive waits until shares are found for a short sale.
HELD = "Held"

# The Gateway lists the fills since midnight in its own time zone, which is 17:00 in New York for a user
# in Israel. Those before are kept for whoever looks only after a weekend or a holiday.
KEPT_SECONDS = 7 * 86_400


class OrderLedger:
    """IB assigns order ids per client id, so two orders can share one. Here the orders of
    `own_client_id` use their order id, and all others the account-wide permanent id, negated.

    `on_changed` is called when an order or a fill is added or changed.
    """

    def __init__(
        self, own_client_id: int, contracts: Contracts, on_changed: Callable[[], None]
    ) -> None:
        self._own_client_id = own_client_id
        self._contracts = contracts
        self._on_changed = on_changed
        self._statuses: Dict[object, Record] = {}
        self._terms: Dict[object, tuple] = {}
        self._fills: Dict[str, Record] = {}
        self._commissions: Dict[str, Record] = {}
        self._ids: Dict[object, int] = {}
        self._refused: Dict[int, Record] = {}

    def on_message(self, name: str, record: Record) -> None:
        if name == "openOrder":
            self._note_id(record)
            terms = tuple(
                record[one] for one in ("totalQuantity", "lmtPrice", "auxPrice", "status")
            )
            self._keep(self._terms, record["permId"], terms)
        elif name == "orderStatus":
            self._keep(self._statuses, record["permId"], record)
        elif name == "commission":
            key = fill_key(record)
            self._keep(self._commissions, key, _merged(self._commissions.get(key), record))

    def add_fill(self, fill: Record) -> float:
        """Returns the shares that it adds to what is known, negative for a sale. Each fill is reported
        several times, and a correction may change its size.
        """
        self._note_id(fill)
        key = fill_key(fill)
        known = self._fills.get(key)
        merged = _merged(known, {**fill, "reqId": None})
        self._keep(self._fills, key, merged)
        return _signed_shares(merged) - (_signed_shares(known) if known else 0)

    def restore(self, saved: Record) -> None:
        """Adds what `to_saved` returned before a restart, and the ids of the open orders then."""
        for order in saved.get("reading", {}).get("orders", []):
            self._note_id(order)
        for fill in saved.get("fills", []):
            self._note_id(fill)
            self._fills[fill_key(fill)] = fill
        self._commissions = {fill_key(one): one for one in saved.get("commissions", [])}
        self._refused = {one["orderId"]: one for one in saved.get("refused", [])}

    def to_saved(self) -> Record:
        """Returns what is to outlive a restart. The rest stays known: the Gateway may list it again."""
        since = time.time() - KEPT_SECONDS
        fills = {key: one for key, one in self._fills.items() if _is_since(since, one)}
        commissions = [one for key, one in self._commissions.items() if key in fills]
        return {
            "fills": list(fills.values()),
            "commissions": commissions,
            "refused": self._refused_today(),
        }

    def refuse(self, order: Record, reason: str) -> None:
        """Notes one of our own orders that IB refused after it was submitted."""
        refused = {**order, "reason": reason, "day": str(eastern_date(time.time()))}
        self._keep(self._refused, order["orderId"], refused)

    def _refused_today(self) -> List[Record]:
        today = str(eastern_date(time.time()))
        return [one for one in self._refused.values() if one["day"] == today]

    def records(self) -> List[Record]:
        """Their contracts must be looked up before they are returned as ours."""
        return [*self._fills.values(), *self._refused.values()]

    def find(self, listed: List[Record], order_id: int) -> Record:
        """Returns the listed order with this public id."""
        for order in listed:
            if self.public_id(order) == order_id:
                return order
        raise IbError("IB_ORDER_NOT_OPEN", id=order_id)

    def trades(self, listed: List[Record], ended: List[Record]) -> Record:
        """Returns the orders that the Gateway lists, with today's fills and refusals."""
        open_orders = self._open_orders(listed)
        completed = [self._completed_order(one) for one in ended]
        return {
            "success": True,
            "openOrders": open_orders,
            "openCount": len(open_orders),
            "completedOrders": completed,
            "completedCount": len(completed),
            "refusedOrders": [self._refused_order(one) for one in self._refused_today()],
            "executions": self.executions(since=_start_of_today()),
        }

    def _refused_order(self, order: Record) -> Record:
        return {
            "orderId": order["orderId"],
            **self._contracts.describe(order),
            "action": order["action"],
            "quantity": order["totalQuantity"],
            "role": _role_of(order.get("parentId"), order),
            "entryId": order.get("parentId") or None,
            "reason": order["reason"],
        }

    def public_id(self, order: Record) -> int:
        if order.get("clientId") == self._own_client_id and (order.get("orderId") or 0) > 0:
            return order["orderId"]
        return self._ids.get(order["permId"]) or -int(order["permId"] or 0)

    def _open_orders(self, listed: List[Record]) -> List[Record]:
        """The Gateway may list an order twice, one that has just filled, and a refused one until its
        cancel arrives.
        """
        orders = {self.public_id(one): self.open_order(one) for one in listed}
        return [
            one
            for key, one in orders.items()
            if one["status"] != "Filled" and (one["status"] != HELD or key not in self._refused)
        ]

    def open_order(self, order: Record) -> Record:
        status = self._statuses.get(order["permId"], {})
        last = self._last_fill(order)
        # The order's status and its fills arrive in any order.
        filled = max(status.get("filled") or 0, last["cumQty"] if last else 0)
        reported = status.get("status") or order["status"]
        parent = order["parentId"]
        if parent and order["clientId"] != self._own_client_id:
            parent = self._ids.get((order["clientId"], parent))
        return {
            **self._common(order),
            "orderId": self.public_id(order),
            "status": HELD if reported == "Inactive" else reported,
            "filled": filled,
            "remaining": max(order["totalQuantity"] - filled, 0),
            "avgFillPrice": status.get("avgFillPrice") or None,
            "parentId": parent or None,
            "role": _role_of(parent, order),
            "execTime": None,
        }

    def _completed_order(self, order: Record) -> Record:
        last = self._last_fill(order)
        filled = last["cumQty"] if last else order["filledQuantity"] or 0
        # The Gateway lists a filled order with a total of 0.
        total = max(order["totalQuantity"] or 0, filled)
        parent = self._ids.get(order["parentPermId"])
        return {
            **self._common(order),
            "orderId": self.public_id(order),
            "totalQuantity": total,
            "status": order["status"],
            "filled": filled,
            "remaining": total - filled,
            "avgFillPrice": last and last["avgPrice"],
            "parentId": parent,
            "role": _role_of(parent, order),
            "execTime": iso_time(last["time"]) if last else None,
        }

    def _last_fill(self, order: Record) -> Optional[Record]:
        fills = [
            one
            for one in self._fills.values()
            # The fills of a combination's contracts have its permanent id, too.
            if (one["permId"], one["conId"]) == (order["permId"], order["conId"])
        ]
        return max(fills, key=lambda one: one["cumQty"], default=None)

    def executions(self, since: float = 0) -> List[Record]:
        """Returns the fills since that time, in epoch seconds, oldest first."""
        return sorted(
            (
                self._execution(one)
                for one in self._fills.values()
                if not since or _is_since(since, one)
            ),
            key=lambda one: one["execTime"],
        )

    def lacks_commissions(self) -> bool:
        return any(key not in self._commissions for key in self._fills)

    def _execution(self, fill: Record) -> Record:
        commission = self._commissions.get(fill_key(fill), {})
        return {
            "execId": fill["execId"],
            "orderId": self.public_id(fill),
            **self._contracts.describe(fill),
            "action": "BUY" if fill["side"] == "BOT" else "SELL",
            "quantity": fill["shares"],
            "price": fill["price"],
            "avgPrice": fill["avgPrice"],
            "cumQty": fill["cumQty"],
            "execTime": iso_time(fill["time"]) or fill["time"],
            "commission": commission.get("commission"),
            "realizedPnL": commission.get("realizedPnL"),
            "orderRef": fill["orderRef"] or None,
            **({"isEstimated": True} if fill["execId"].startswith(ESTIMATE) else {}),
        }

    def _common(self, order: Record) -> Record:
        return {
            "brokerOrderId": order["permId"],
            "clientOrderId": None,
            **self._contracts.describe(order),
            "action": order["action"],
            "orderType": order["orderType"],
            "totalQuantity": order["totalQuantity"],
            "lmtPrice": order["lmtPrice"] or None,
            "auxPrice": _stop_price(order),
            "tif": str(order["tif"] or "DAY").upper(),
            "outsideRth": order["outsideRth"],
            "permId": order["permId"],
            "orderRef": order["orderRef"] or None,
            "orderTime": None,
            "orderClass": None,
        }

    def _note_id(self, record: Record) -> None:
        if not record["permId"]:
            return  # hasn't reached IB yet
        public = self.public_id(record)
        self._ids[record["permId"]] = public
        self._ids[(record["clientId"], record["orderId"])] = public

    def _keep(self, table: Dict, key: object, value: object) -> None:
        if table.get(key) != value:
            table[key] = value
            self._on_changed()


def fill_key(record: Record) -> str:
    """The id of a fill that all its corrections share. Each repeats it with a higher ending."""
    return record["execId"].rpartition(".")[0]


def _signed_shares(fill: Record) -> float:
    return fill["shares"] if fill["side"] == "BOT" else -fill["shares"]


def is_of_today(fill: Record) -> bool:
    return _is_since(_start_of_today(), fill)


def _start_of_today() -> float:
    return eastern_instant(eastern_date(time.time()))


def _is_since(instant: float, fill: Record) -> bool:
    filled_at = read_time(fill["time"])
    return filled_at is not None and filled_at.timestamp() >= instant


def _merged(known: Optional[Record], received: Record) -> Record:
    """Merges two reports of a fill, or of its commission. The later correction wins, in whichever
    order they arrive, but keeps what only the other one has."""
    if not known:
        return received
    older, newer = sorted((known, received), key=lambda one: one["execId"])
    return {**older, **{name: value for name, value in newer.items() if value is not None}}


def _stop_price(order: Record) -> Optional[float]:
    """A trailing stop's `auxPrice` is its distance from the market."""
    is_trailing = order["orderType"].startswith("TRAIL")
    return order["trailStopPrice" if is_trailing else "auxPrice"] or None


def _role_of(parent: object, order: Record) -> str:
    if not parent:
        return "parent"
    return "take-profit" if order["orderType"] == "LMT" else "stop-loss"
