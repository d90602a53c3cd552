"""Changes a working order, and keeps the quantities of its exits in step with it."""

from __future__ import annotations

import asyncio
from typing import Any, Dict, List, Optional, Sequence

from .client import IbClient
from .errors import IbError
from .messages import Record
from .orders import changed_order
from .trading import change_order


async def change_with_exits(
    client: IbClient,
    order: Record,
    exits: Sequence[Record],
    price: Optional[float],
    quantity: Optional[int],
    seconds: float,
) -> Record:
    """Returns the order's fields as the Gateway confirms them.

    Exits with the entry's old quantity get the new one, and none stays larger than the entry. The
    entry may fill at any moment, so exits shrink before it changes and grow only afterwards."""
    values = changed_order(order, price, quantity)
    old, new = order["totalQuantity"], values["totalQuantity"]
    larger = [one for one in exits if new != old and one["totalQuantity"] > new]
    smaller = [one for one in exits if one["totalQuantity"] == old < new]
    # Built first, so that an exit which can't be changed from here stops the whole change.
    shrunk = [changed_order(one, None, new) for one in larger]
    grown = [changed_order(one, None, new) for one in smaller]
    try:
        await _change_all(client, shrunk, seconds)
        changed = await change_order(client, values, seconds)
    except IbError as problem:
        if larger and not await _restore_exits(client, order, larger, seconds):
            raise IbError(
                "IB_EXITS_SMALLER", problem.code, reason=problem, quantity=new
            ) from None
        raise
    try:
        await _change_all(client, grown, seconds)
    except IbError as problem:
        raise IbError("IB_EXIT_NOT_GROWN", reason=problem, quantity=old) from None
    return changed


async def _change_all(client: IbClient, changes: List[Dict[str, Any]], seconds: float) -> None:
    """Waits for every outcome before it raises the first failure."""
    outcomes = await asyncio.gather(
        *(change_order(client, values, seconds) for values in changes), return_exceptions=True
    )
    for outcome in outcomes:
        if isinstance(outcome, BaseException):
            raise outcome


async def _restore_exits(
    client: IbClient, entry: Record, exits: Sequence[Record], seconds: float
) -> bool:
    """Restores the exits' old quantities after a failed change. Returns whether they match the
    entry again. Queries the Gateway first, since an unconfirmed change may have been applied.
    """
    try:
        listed = await asyncio.wait_for(client.own_open_orders(), seconds)
        quantities = {one["permId"]: one["totalQuantity"] for one in listed}
        if entry["permId"] not in quantities:
            # It has ended, filled with either quantity: a larger exit could reverse the position.
            return False
        if quantities[entry["permId"]] != entry["totalQuantity"]:
            return True
        changes = [
            changed_order(one, None, one["totalQuantity"])
            for one in exits
            if quantities.get(one["permId"], one["totalQuantity"]) != one["totalQuantity"]
        ]
        await _change_all(client, changes, seconds)
        return True
    except (IbError, asyncio.TimeoutError):
        return False
