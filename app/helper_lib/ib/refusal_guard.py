"""Watches placed orders for as long as they work, since IB may refuse one at any time."""

from __future__ import annotations

import asyncio
import time
from contextlib import contextmanager
from typing import Callable, Dict, Iterator, Sequence, Set

from .client import IbClient
from .errors import INVALID_REQUEST, IbError
from .messages import Record
from .order_state import OrderState, order_id_of
from .orders import GroupOrder
from .requests import encode
from .trading import REASON_SECONDS

LOOK_AGAIN_SECONDS = 0.1

# Receives the order's fields and IB's reason.
OnRefused = Callable[[Record, str], None]


class RefusalGuard:
    """IB may refuse an accepted order, such as an exit whose entry has just filled. The guard
    reports the reason. If IB has only made the order inactive, it is cancelled too: otherwise it
    could come to life much later.

    It serves one client id, over all its connections.
    """

    def __init__(self, on_refused: OnRefused) -> None:
        self._on_refused = on_refused
        self._states: Dict[int, OrderState] = {}
        # Orders whose outcome is still awaited elsewhere.
        self._submitting: Set[int] = set()
        self._ending: Dict[int, "asyncio.Task[None]"] = {}

    async def follow(self, client: IbClient) -> None:
        """Takes over the orders that were placed before this connection."""
        client.listeners.add(lambda name, record: self._on_message(client, name, record))
        try:
            listed = await client.own_open_orders()
        except IbError as problem:
            if problem.code != INVALID_REQUEST:
                raise
            listed = []  # a read-only Gateway takes no orders either
        for order in listed:
            # A refused order would have been cancelled, so an inactive one is held.
            status, is_held = order["status"], order["status"] == "Inactive"
            state = OrderState(status=status, terms=order, is_held=is_held)
            self._states.setdefault(order["orderId"], state)

    @contextmanager
    def suspended(self, client: IbClient, group: Sequence[GroupOrder]) -> Iterator[None]:
        """Leaves new orders to their submission, which can still undo them all."""
        ids = {order.values["orderId"]: order.values for order in group}
        self._states.update({one: OrderState(terms=values) for one, values in ids.items()})
        self._submitting.update(ids)
        try:
            yield
        except IbError:
            for one in ids:
                self._states[one].problem = None  # the caller has seen it
            raise
        finally:
            self._submitting.difference_update(ids)
            for one in ids:
                self._check(client, one)

    def _on_message(self, client: IbClient, name: str, record: Record) -> None:
        order_id = order_id_of(name, record)
        is_own = record.get("clientId", client.client_id) == client.client_id
        if order_id not in self._states or not is_own:
            return
        state = self._states[order_id]
        state.on_message(name, record)
        if name == "orderStatus" and not state.inactive and not state.cancelled:
            state.problem = None  # it was about a change: the order has worked on
        self._check(client, order_id)

    def _check(self, client: IbClient, order_id: int) -> None:
        if order_id in self._submitting or order_id in self._ending:
            return
        state = self._states[order_id]
        if state.cancelled_by_ib:
            self._report(state)
        elif state.inactive:
            ending = asyncio.create_task(self._end(client, order_id))
            self._ending[order_id] = ending
            ending.add_done_callback(lambda _: self._ending.pop(order_id))

    async def _end(self, client: IbClient, order_id: int) -> None:
        state = self._states[order_id]
        deadline = time.monotonic() + REASON_SECONDS
        while state.inactive and not state.problem and time.monotonic() < deadline:
            await asyncio.sleep(LOOK_AGAIN_SECONDS)
        if not state.inactive:
            return
        self._report(state)
        try:
            await client.send(encode("cancelOrder", {"orderId": order_id}))
        except IbError:
            pass  # the next connection finds it inactive again

    def _report(self, state: OrderState) -> None:
        assert state.terms
        left = state.terms["totalQuantity"] - state.filled
        self._on_refused({**state.terms, "totalQuantity": left}, str(state.refusal))
