"""Watches placed orders for as long as they work, since IB may refuse one at any time."""

from __future__ import annotations

import asyncio
import time
from contextlib import contextmanager
from typing import Callable, Dict, Iterator, Optional, Sequence, Set

from .client import IbClient
from .errors import INVALID_REQUEST, IbError
from .messages import Record
from .order_state import OrderState, order_id_of
from .orders import GroupOrder
from .requests import encode
from .trading import REASON_SECONDS

LOOK_AGAIN_SECONDS = 0.1


class RefusalGuard:
    """IB may refuse an accepted order, such as an exit whose entry has just filled. The guard
    reports the reason. If IB has only made the order inactive, it is cancelled too: otherwise it
    could come to life much later, beside the one that replaces it. `on_refused` receives the
    order's fields and IB's reason.

    It serves one client id, over all its connections.
    """

    def __init__(self, on_refused: Callable[[Record, str], None]) -> None:
        self._on_refused = on_refused
        self._client: Optional[IbClient] = None
        self._states: Dict[int, OrderState] = {}
        # Orders whose outcome is still awaited elsewhere.
        self._submitting: Set[int] = set()
        self._ending: Dict[int, "asyncio.Task[None]"] = {}
        # The status in which each refused order was last cancelled. A second cancel only brings an
        # error, unless the order has come to life meanwhile.
        self._cancelled: Dict[int, str] = {}

    async def follow(self, client: IbClient) -> None:
        """Takes over the orders that were placed before this connection."""
        self._client = client
        # The cancels may not have arrived.
        self._cancelled = dict.fromkeys(self._cancelled, "")
        client.listeners.add(lambda name, record: self._on_message(client, name, record))
        try:
            await client.own_open_orders()  # the listener receives them, with their statuses
        except IbError as problem:
            if problem.code != INVALID_REQUEST:  # a read-only Gateway takes no orders either
                raise

    @contextmanager
    def suspended(self, group: Sequence[GroupOrder]) -> Iterator[None]:
        """Leaves new orders to their submission, which can still undo them all."""
        ids = {order.values["orderId"]: order.values for order in group}
        self._states.update({one: OrderState(terms=values) for one, values in ids.items()})
        self._submitting.update(ids)
        for one in ids:
            self._cancelled.pop(one, None)  # the user can make the Gateway count from 1 again
        try:
            yield
        except IbError:
            for one in ids:
                state = self._states[one]
                state.problem = None  # the caller has seen it
                if state.inactive:
                    self._cancelled[one] = state.status
            raise
        finally:
            self._submitting.difference_update(ids)
            for one in ids:
                self._check(one)

    def _on_message(self, client: IbClient, name: str, record: Record) -> None:
        order_id = order_id_of(name, record)
        if order_id is None or record.get("clientId", client.client_id) != client.client_id:
            return
        if name == "openOrder":
            self._states.setdefault(order_id, OrderState())
        state = self._states.get(order_id)
        if not state:
            return
        state.on_message(name, record)
        if name == "orderStatus" and not state.inactive and not state.cancelled:
            state.problem = None  # it was about a change: the order has worked on
        self._check(order_id)

    def _check(self, order_id: int) -> None:
        if order_id in self._submitting or order_id in self._ending:
            return
        state = self._states[order_id]
        cancelled_in = self._cancelled.get(order_id)
        if state.cancelled_by_ib:
            self._report(state)
        elif cancelled_in != state.status and (
            state.inactive or (state.working and cancelled_in is not None)
        ):
            ending = asyncio.create_task(self._end(order_id))
            self._ending[order_id] = ending
            ending.add_done_callback(lambda _: self._ending.pop(order_id))

    async def _end(self, order_id: int) -> None:
        state = self._states[order_id]
        if order_id not in self._cancelled:
            deadline = time.monotonic() + REASON_SECONDS
            while state.inactive and not state.problem and time.monotonic() < deadline:
                await asyncio.sleep(LOOK_AGAIN_SECONDS)
            if not state.inactive:
                return
            self._report(state)
        self._cancelled[order_id] = state.status
        assert self._client
        try:
            await self._client.send(encode("cancelOrder", {"orderId": order_id}))
        except IbError:
            pass  # the next connection looks at it again

    def _report(self, state: OrderState) -> None:
        assert state.terms
        left = state.terms["totalQuantity"] - state.filled
        self._on_refused({**state.terms, "totalQuantity": left}, str(state.refusal))
