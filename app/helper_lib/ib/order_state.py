"""What the Gateway has reported about one order."""

from __future__ import annotations

import re
from dataclasses import dataclass, field
from typing import List, Optional

from .errors import ORDER_CANCELLED, SHORT_SALE_HELD, IbError, is_notice
from .messages import Record
from .times import iso_time

# Such as "until 2026-12-31 09:30:00 US/Eastern", for an order that is sent outside its hours.
_WORKS_LATER = re.compile(r"will not be placed at the exchange until (\d+)-(\d+)-(\d+)( [^\n.]+)")
_WORKING = {"PreSubmitted", "Submitted"}
_CANCELLED = {"Cancelled", "ApiCancelled"}
# Responses to a cancel: cancelled, or no such order.
_GONE_CODES = {ORDER_CANCELLED, 135, 10147}
# For an inactive order they mean that it has ended by itself.
_NOT_CANCELLABLE_CODES = {161, 10148}
# They must not replace the reason for which the order ended.
_ANSWERS_TO_CANCELS = {ORDER_CANCELLED, *_NOT_CANCELLABLE_CODES}


def order_id_of(name: str, record: Record) -> Optional[int]:
    """The id of the order that a message is about. Errors carry it as their request id."""
    return record.get("reqId" if name == "error" else "orderId")


@dataclass
class OrderState:
    status: str = ""
    filled: float = 0
    average_price: Optional[float] = None
    # The Gateway's error for the order; it can be set while the order is still working.
    problem: Optional[IbError] = None
    notices: List[str] = field(default_factory=list)
    # When the order begins to work, if not at once, in ISO 8601.
    works_from: Optional[str] = None
    # The order's fields as the Gateway last reported them.
    terms: Optional[Record] = None
    # A short sale that waits until IB has found its shares. It can fill later.
    is_held: bool = False
    _is_not_cancellable: bool = False

    def on_message(self, name: str, record: Record) -> None:
        if name == "orderStatus":
            self.status = record["status"]
            self.filled = record["filled"] or 0
            self.average_price = record["avgFillPrice"] or None
            if self.status != "Inactive":
                self.is_held = False
            elif record.get("whyHeld"):
                self.is_held = True
        elif name == "execution":
            # An order that fills at once often gets no status message.
            self.filled, self.average_price = record["cumQty"], record["avgPrice"]
            if self.terms and self.filled >= self.terms["totalQuantity"]:
                self.status = "Filled"
        elif name == "openOrder":
            self.terms = record
        elif name == "error":
            self._hear_error(record["code"], record["message"])

    def _hear_error(self, code: int, text: str) -> None:
        if code == SHORT_SALE_HELD:
            self.is_held = True
        if code in _NOT_CANCELLABLE_CODES:
            self._is_not_cancellable = True
        works_later = _WORKS_LATER.search(text)
        if works_later:
            self.works_from = iso_time("".join(works_later.groups()))
        elif is_notice(code, text):
            self.notices.append(text)
        elif code not in _ANSWERS_TO_CANCELS or not self.problem:
            self.problem = IbError(text, code)

    @property
    def working(self) -> bool:
        return self.status in _WORKING

    @property
    def accepted(self) -> bool:
        return self.working or self.status == "Filled" or self.filled > 0 or self.is_held

    @property
    def inactive(self) -> bool:
        """True if IB has refused the order but keeps it, so that it could still come to life."""
        return self.status == "Inactive" and not self.is_held

    @property
    def cancelled(self) -> bool:
        return self.status in _CANCELLED

    @property
    def cancelled_by_ib(self) -> bool:
        """True if it ended for a reason that IB names. It names none for a cancel on request."""
        if not self.cancelled or not self.problem:
            return False
        text = str(self.problem).partition("reason:")[2]
        return self.problem.code not in _ANSWERS_TO_CANCELS or bool(text.strip())

    @property
    def refused(self) -> bool:
        return (
            self.cancelled or self.inactive or (self.problem is not None and not self.accepted)
        )

    @property
    def refusal(self) -> IbError:
        """The reason for a refusal, if IB has given one."""
        return self.problem or IbError(f"IB refused the order ({self.status}).")

    @property
    def gone(self) -> bool:
        """True if the order is certainly not working, and never will be."""
        code = self.problem and self.problem.code
        return (
            self.cancelled
            or code in _GONE_CODES
            or (self.inactive and self._is_not_cancellable)
        )
