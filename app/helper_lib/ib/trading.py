"""Submits, modifies and cancels orders, sending each request once and awaiting its outcome."""

from __future__ import annotations

import asyncio
from contextlib import contextmanager
from typing import (
    Any,
    Awaitable,
    Callable,
    Dict,
    Iterable,
    Iterator,
    Mapping,
    Optional,
    Sequence,
)

from .client import IbClient
from .errors import ORDER_CANCELLED, IbError, IbNotConnected, IbUncertain
from .messages import Record
from .order_state import OrderState, order_id_of
from .orders import GroupOrder
from .requests import encode

# A rejection by IB's servers follows the Gateway's first "accepted" within this time.
SETTLING_SECONDS = 0.3
# The reason for a rejection may follow it within this time.
REASON_SECONDS = 3.0
# Market orders usually fill at once, so the reply can include the fill price.
FILL_SECONDS = 1.0
UNDO_SECONDS = 1.5


@contextmanager
def _uncertain_when_lost() -> Iterator[None]:
    """Says so after a disconnect when a request was sent, and its outcome is unknown."""
    try:
        yield
    except IbNotConnected as problem:
        raise IbUncertain.because_of(problem) from None


class _OrderWatch:
    """Tracks the Gateway's updates for some orders of a connection."""

    def __init__(self, client: IbClient, order_ids: Sequence[int]) -> None:
        self.states = {order_id: OrderState() for order_id in order_ids}
        self._client = client
        self._news = asyncio.Event()

    def __enter__(self) -> _OrderWatch:
        self._client.listeners.add(self._handle_event)
        return self

    def __exit__(self, *_: object) -> None:
        self._client.listeners.discard(self._handle_event)

    def _handle_event(self, name: str, record: Record) -> None:
        if name == "ended":
            self._news.set()
        state = self.states.get(order_id_of(name, record))
        if not state or record.get("clientId", self._client.client_id) != self._client.client_id:
            return  # the master client also receives other clients' orders, whose ids may collide
        state.on_message(name, record)
        self._news.set()

    async def wait(self, condition: Callable[[], bool], seconds: float) -> None:
        """Waits for the condition or the timeout. Raises when the connection ends."""
        deadline = asyncio.get_running_loop().time() + seconds
        while not condition():
            if self._client.ended:
                raise self._client.ended
            self._news.clear()
            left = deadline - asyncio.get_running_loop().time()
            try:
                await asyncio.wait_for(self._news.wait(), left)
            except asyncio.TimeoutError:
                return


async def submit_group(
    client: IbClient,
    group: Sequence[GroupOrder],
    seconds: float,
    on_sent: Optional[Callable[[], Awaitable[None]]] = None,
) -> Dict[int, OrderState]:
    """Submits a bracket and returns each order's state by order id. It is all or nothing: when one
    order is rejected the others are cancelled, unless the entry has already traded.

    `on_sent` is called when no more orders of the group will be sent.
    """
    try:
        # Encodes all orders before sending any, so that one invalid field stops them all.
        *held, last = [encode("placeOrder", order.values) for order in group]
    except ValueError as problem:
        raise IbError(str(problem)) from None
    with _OrderWatch(client, [order.values["orderId"] for order in group]) as watch:
        states = list(watch.states.values())
        entry = states[0]
        if held:
            await client.send(*held)
            await _await_rejections(watch, client, seconds / 2)
        if not any(one.refused for one in states):
            await client.send(last)
        if on_sent:
            await on_sent()
        with _uncertain_when_lost():
            await watch.wait(
                lambda: all(one.accepted for one in states) or any(one.refused for one in states),
                seconds / 2 if held else seconds,
            )
            # A first "accepted" may be revoked, and a first error may be only a warning.
            await watch.wait(
                lambda: any(one.inactive or one.cancelled for one in states), SETTLING_SECONDS
            )
            if group[0].values["orderType"] == "MKT" and entry.accepted:
                await watch.wait(lambda: entry.status == "Filled", FILL_SECONDS)
            await watch.wait(
                lambda: any(one.problem for one in states if one.refused)
                or not any(one.refused for one in states),
                REASON_SECONDS,
            )
            refusals = [(one, one.refusal) for one in states if one.refused]
            if refusals and not entry.filled:
                await _roll_back(watch, client)
                if not entry.filled:
                    reason = next((one for _, one in refusals if one.code), refusals[0][1])
                    if not all(one.gone for one in states):
                        raise IbUncertain.because_of(reason)
                    raise reason
            for state, reason in refusals:
                state.problem = reason
        if not any(one.status or one.terms for one in states):
            raise IbUncertain("IB_NOT_CONFIRMED")
        return watch.states


async def _await_rejections(watch: _OrderWatch, client: IbClient, seconds: float) -> None:
    """Pings the Gateway, which replies in order, so that any rejections have arrived by then."""
    try:
        await asyncio.wait_for(client.check_alive(), seconds)
    except (asyncio.TimeoutError, IbError):
        # None can trade without the last order, but the Gateway must drop them when it recovers.
        await _send_cancels(client, watch.states)
        raise IbNotConnected("IB_ORDER_NOT_PLACED") from None


async def _roll_back(watch: _OrderWatch, client: IbClient) -> None:
    """Cancels the entry first, and the exits only once it is gone: if it fills after all, the
    accepted exits must stay.
    """
    ids = list(watch.states)
    entry = watch.states[ids[0]]
    for some in (ids[:1], ids[1:]):
        left = [order_id for order_id in some if not watch.states[order_id].cancelled]
        if left:
            for order_id in left:
                watch.states[order_id].problem = None
            await _send_cancels(client, left)
            await watch.wait(lambda: all(watch.states[one].gone for one in left), UNDO_SECONDS)
        if entry.filled or not entry.gone:
            return


async def _send_cancels(client: IbClient, order_ids: Iterable[int]) -> None:
    await client.send(*(encode("cancelOrder", {"orderId": one}) for one in order_ids))


async def change_order(client: IbClient, values: Mapping[str, Any], seconds: float) -> Record:
    """Modifies an order, and returns its fields as the Gateway confirms them."""
    order_id = values["orderId"]
    wanted = ("lmtPrice", "auxPrice", "totalQuantity")
    with _OrderWatch(client, [order_id]) as watch:
        state = watch.states[order_id]

        def confirmed() -> bool:
            return state.terms is not None and all(
                (state.terms[name] or 0) == (values[name] or 0) for name in wanted
            )

        await client.send(encode("placeOrder", values))
        with _uncertain_when_lost():
            await watch.wait(
                lambda: confirmed() or state.problem is not None or state.status == "Filled",
                seconds,
            )
            # IB's rejection may follow the Gateway's own confirmation.
            await watch.wait(lambda: state.problem is not None, SETTLING_SECONDS)
        if state.problem:
            raise state.problem
        if not confirmed() and state.status == "Filled":
            raise IbError("IB_FILLED_BEFORE_CHANGE")
        if not confirmed() or not state.terms:
            raise IbUncertain("IB_NOT_CONFIRMED")
        return state.terms


async def cancel_order(client: IbClient, order_id: int, seconds: float) -> str:
    """Cancels an order and returns its status; the cancel may still be pending at the exchange."""
    with _OrderWatch(client, [order_id]) as watch:
        state = watch.states[order_id]
        await _send_cancels(client, [order_id])
        with _uncertain_when_lost():
            await watch.wait(
                lambda: state.cancelled
                or state.status == "Filled"
                or state.problem is not None,
                seconds,
            )
        if state.problem and state.problem.code != ORDER_CANCELLED:
            raise state.problem
        if state.problem or state.cancelled:
            return "Cancelled"
        if state.status == "Filled":
            raise IbError("IB_FILLED_BEFORE_CANCEL")
        if state.status != "PendingCancel":
            raise IbUncertain("IB_NOT_CONFIRMED")
        return state.status
