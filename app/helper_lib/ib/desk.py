"""Reads the account and trades on it, over persistent connections."""

from __future__ import annotations

import asyncio
from contextlib import AsyncExitStack, asynccontextmanager
from typing import Any, AsyncIterator, Callable, Dict, List, Mapping, Optional, Tuple

from .account import AccountView
from .borrowed_clients import BorrowedClients
from .client import IbClient
from .connection import ANSWER_SECONDS
from .contracts import Contracts, is_combination
from .errors import IbError, IbNotConnected
from .fill_file import FillFile
from .ledger import HELD, OrderLedger, day_start
from .messages import Record
from .order_changes import change_with_exits
from .orders import order_group
from .refusal_guard import RefusalGuard
from .session import IbSession
from .trading import OrderState, cancel_order, submit_group

# The server waits 5 seconds longer than the timeout that it gives an order, and at least 20.
CONNECT_SECONDS = 4.0
CONTRACT_SECONDS = 3.0
MIN_WAIT_SECONDS = 2.0
CONFIRM_SECONDS = 6.0
FIRST_FIGURES_SECONDS = 1.0
COMMISSIONS_SECONDS = 0.5
FILLS_SECONDS = 3.0

_REFUSED = {
    "parent": "IB_ORDER_REFUSED",
    "take-profit": "IB_TAKE_PROFIT_REFUSED",
    "stop-loss": "IB_STOP_LOSS_REFUSED",
}


OnChanged = Callable[[str], None]


class TradingDesk:
    """Three client ids share the work: one reads, one places orders, and one listens. The listener
    receives every client's orders if it is the Gateway's master client id.

    A login can have several accounts, and orders and fills come from all of them. Only those of the
    first one count, whose positions are reported.

    `on_changed` receives "orders" or "positions". `on_trouble` receives the reason for a
    disconnect, or an error for a malformed message. The day's fills are kept in `data_folder`.
    """

    def __init__(
        self,
        host: str,
        port: int,
        client_ids: Tuple[int, int, int],
        on_changed: OnChanged,
        on_trouble: Callable[[IbError], None],
        data_folder: Optional[str] = None,
    ) -> None:
        self._address = (host, port)
        self._reading, self._placing, _ = client_ids
        self._on_changed = on_changed
        self._on_trouble = on_trouble
        self._contracts = Contracts()
        self._ledger = OrderLedger(self._placing, self._contracts, lambda: on_changed("orders"))
        self._fill_file = FillFile(data_folder, on_trouble)
        self._guard = RefusalGuard(self._note_refusal)
        self._account: Optional[AccountView] = None
        self._borrowed_clients = BorrowedClients(host, port)
        # IB refuses an order id below one that it has seen, so new orders are sent one after another.
        self._sending = asyncio.Lock()
        self._sessions: Dict[int, IbSession] = {
            client_id: IbSession(host, port, client_id, self._prepare, on_trouble)
            for client_id in client_ids
        }

    async def ping(self) -> Record:
        client = await self._client(self._reading)
        await client.check_alive()
        return {"success": True, "connected": True}

    async def account(self) -> Record:
        client = await self._client(self._reading)
        return {"success": True, "accountId": client.accounts[0]}

    async def positions(self) -> Record:
        client = await self._client(self._reading)
        assert self._account
        await self._count_fills(client)
        await self._contracts.look_up(client, self._account.held)
        await self._account.follow_instruments(client)
        return {**self._account.snapshot(), "clockAheadSeconds": client.clock_ahead_seconds}

    async def daily_trades(self) -> Record:
        client = await self._client(self._reading)
        listed = _of_account(client, await client.open_orders())
        await self._read_settled_fills(client)
        ended = _of_account(client, await client.completed_orders())
        await self._contracts.look_up(
            client, lambda: [*listed, *ended, *self._ledger.fills_and_refusals()]
        )
        open_orders = self._ledger.open_orders(listed)
        completed = [self._ledger.completed_order(one) for one in ended]
        return {
            "success": True,
            "openOrders": open_orders,
            "openCount": len(open_orders),
            "completedOrders": completed,
            "completedCount": len(completed),
            "refusedOrders": self._ledger.refused_orders(),
            # A Gateway in another time zone also lists some from before midnight in New York.
            "executions": self._ledger.executions(since=day_start()),
        }

    async def executions(self) -> Record:
        client = await self._client(self._reading)
        await self._read_settled_fills(client)
        await self._contracts.look_up(client, self._ledger.fills_and_refusals)
        fills = self._ledger.executions()
        return {"success": True, "executions": fills, "count": len(fills)}

    async def submit(self, payload: Mapping[str, Any], seconds: float) -> Record:
        client = await self._client(self._placing)
        contract_id = await self._find_contract(payload["symbol"])
        left = max(seconds - CONNECT_SECONDS - CONTRACT_SECONDS, MIN_WAIT_SECONDS)
        async with AsyncExitStack() as turn:
            try:
                await asyncio.wait_for(turn.enter_async_context(self._sending), MIN_WAIT_SECONDS)
            except asyncio.TimeoutError:
                raise IbNotConnected("IB_ORDER_NOT_PLACED") from None
            first_id = client.next_id()
            client.next_id(), client.next_id()  # for the two exits
            group = order_group(payload, first_id, client.accounts[0], contract_id)
            with self._guard.suspended(group):
                states = await submit_group(client, group, left, turn.aclose)
        entry, stop = group[0].values, group[-1].values
        has_stop = group[-1].role == "stop-loss"
        return {
            "success": True,
            "symbol": payload["symbol"],
            "orders": [
                _submitted(order.role, order.values, states[order.values["orderId"]])
                for order in group
            ],
            "entryLimitPrice": entry["lmtPrice"],
            "capturedPrice": payload.get("capturedPrice"),
            "lockCapturedPrice": bool(payload.get("lockCapturedPrice")),
            "quoteBid": None,
            "quoteAsk": None,
            "takeProfitPrice": payload.get("takeProfitPrice"),
            "stopLossTriggerPrice": stop["auxPrice"] if has_stop else None,
            "stopLossLimitPrice": stop["lmtPrice"] if has_stop else None,
            "stopLossQuantity": stop["totalQuantity"] if has_stop else None,
            "tif": entry["tif"],
            "outsideRth": bool(payload.get("outsideRth")),
            "warnings": [
                warning
                for order in group
                for warning in _warnings(order.role, states[order.values["orderId"]])
            ],
        }

    async def cancel(self, order_id: int) -> Record:
        async with self._owner_of(order_id) as (client, order, _):
            status = await cancel_order(client, order["orderId"], CONFIRM_SECONDS)
        done = "is being cancelled" if status == "PendingCancel" else "cancelled"
        return {
            "success": True,
            "orderId": order_id,
            "status": status,
            "message": f"Order {order_id} {done}.",
        }

    async def modify(
        self, order_id: int, price: Optional[float], quantity: Optional[int]
    ) -> Record:
        """What isn't given stays as IB has it now."""
        async with self._owner_of(order_id) as (client, order, exits):
            await self._contracts.look_up(client, lambda: [order])
            order, *exits = (
                {**one, "filled": self._ledger.open_order(one)["filled"]} for one in (order, *exits)
            )
            changed = await change_with_exits(
                client, order, exits, price, quantity, CONFIRM_SECONDS
            )
        return {
            "success": True,
            "orderId": order_id,
            "order": self._ledger.open_order(changed),
            "message": f"Order {order_id} modified.",
        }

    async def _find_contract(self, symbol: str) -> int:
        """Returns the id of a US share's contract; what closes a position is sent without asking."""
        held = self._account and self._account.contract_of(symbol)
        if held:
            return held
        client = await self._client(self._reading)
        try:
            search = self._contracts.find_us_share(client, symbol)
            return await asyncio.wait_for(search, CONTRACT_SECONDS)
        except asyncio.TimeoutError:
            raise IbNotConnected("IB_ORDER_NOT_PLACED") from None

    async def _client(self, client_id: int) -> IbClient:
        try:
            return await asyncio.wait_for(self._sessions[client_id].client(), CONNECT_SECONDS)
        except asyncio.TimeoutError:
            host, port = self._address
            raise IbNotConnected("IB_NOT_CONNECTED", address=f"{host}:{port}") from None

    async def _prepare(self, client: IbClient) -> None:
        client.listeners.add(lambda name, record: self._on_message(client, name, record))
        if client.client_id == self._placing:
            await self._guard.follow(client)
        if client.client_id != self._reading:
            return
        account = AccountView(
            client.accounts[0], self._contracts, lambda: self._on_changed("positions")
        )
        client.listeners.add(account.on_message)
        downloaded, figures = asyncio.Event(), asyncio.Event()

        def watch(name: str, _: Record) -> None:
            if name == "accountDownloadEnd":
                downloaded.set()

        def hear_pnl(name: str, record: Record) -> None:
            account.hear_pnl(name, record)
            figures.set()

        client.listeners.add(watch)
        self._account = account
        self._ledger.restore(self._fill_file.load(account.account))
        await self._count_fills(client)
        await client.follow_account(account.account)
        await client.follow_daily_pnl(account.account, hear_pnl)
        try:
            await asyncio.wait_for(downloaded.wait(), CONFIRM_SECONDS)
        except asyncio.TimeoutError:
            raise IbError("IB Gateway does not tell the account's values.") from None
        try:
            await asyncio.wait_for(figures.wait(), FIRST_FIGURES_SECONDS)
        except asyncio.TimeoutError:
            pass  # daily P&L may arrive later; the account is complete without it

    def _on_message(self, client: IbClient, name: str, record: Record) -> None:
        if name == "unreadable":
            self._on_trouble(IbError(record["message"]))
        elif name == "execution":
            for fill in _fills_of_account(client, [record]):
                self._ledger.on_message(name, fill)
                if self._account:
                    self._account.on_message(name, fill)
        elif _of_account(client, [record]):
            self._ledger.on_message(name, record)

    async def _count_fills(self, client: IbClient) -> None:
        """Updates the positions. If the Gateway won't report the fills, the positions come from its
        portfolio, which can be a second or two old."""
        try:
            await self._read_fills(client, FILLS_SECONDS)
        except IbError:
            if client.ended:
                raise

    async def _read_fills(self, client: IbClient, seconds: float = ANSWER_SECONDS) -> None:
        listed = _fills_of_account(client, await client.executions(seconds))
        fills = self._ledger.update_fills(client.accounts[0], listed)
        if self._account:
            self._account.take_fills(fills)

    async def _read_settled_fills(self, client: IbClient) -> None:
        """Waits for the commissions for a moment, since they follow the fills."""
        await self._read_fills(client)
        for _ in range(5):
            if not self._ledger.lacks_commissions():
                break
            await asyncio.sleep(COMMISSIONS_SECONDS / 5)
        await self._save_day()

    def _note_refusal(self, order: Record, reason: str) -> None:
        self._ledger.refuse(order, reason)
        # IB lists it no more, and perhaps nobody looks before the app ends.
        self._saving = asyncio.create_task(self._save_day())

    async def _save_day(self) -> None:
        if self._account:
            await self._fill_file.save(self._account.account, self._ledger.day())

    @asynccontextmanager
    async def _owner_of(
        self, order_id: int
    ) -> AsyncIterator[Tuple[IbClient, Record, List[Record]]]:
        """A connection under the client id that placed the order (IB takes changes and cancels
        from no other), the order, and its open exits."""
        reader = await self._client(self._reading)
        listed = _of_account(reader, await reader.open_orders())
        order = self._find(listed, order_id)
        async with self._connection_of(order["clientId"] or 0) as owner:
            if owner.client_id == 0:
                # These orders were entered in TWS. Requesting them assigns their order ids; without
                # one, a modification would place a new order.
                listed = await owner.own_open_orders()
                order = self._find(listed, order_id)
            family = (order["clientId"], order["orderId"])
            # The Gateway may list an order twice.
            exits = {
                one["permId"]: one
                for one in listed
                if one["parentId"] and (one["clientId"], one["parentId"]) == family
            }
            yield owner, order, list(exits.values())

    def _find(self, open_orders: List[Record], order_id: int) -> Record:
        for order in open_orders:
            if self._ledger.public_id(order) == order_id:
                return order
        raise IbError("IB_ORDER_NOT_OPEN", id=order_id)

    @asynccontextmanager
    async def _connection_of(self, client_id: int) -> AsyncIterator[IbClient]:
        if client_id in self._sessions:
            yield await self._client(client_id)
        else:
            async with self._borrowed_clients.borrow(client_id) as client:
                yield client


def _of_account(client: IbClient, records: List[Record]) -> List[Record]:
    """Leaves out what belongs to the login's other accounts."""
    own = client.accounts[0]
    return [one for one in records if (one.get("account") or own) == own]


def _fills_of_account(client: IbClient, fills: List[Record]) -> List[Record]:
    """Leaves out the fills of whole combinations, which IB reports beside those of their contracts."""
    return [one for one in _of_account(client, fills) if not is_combination(one)]


def _submitted(role: str, order: Mapping[str, Any], state: OrderState) -> Record:
    return {
        "orderId": order["orderId"],
        "brokerOrderId": state.terms and state.terms["permId"],
        "status": HELD if state.is_held else state.status or "PendingSubmit",
        "type": order["orderType"],
        "action": order["action"],
        "lmtPrice": order["lmtPrice"],
        "auxPrice": order.get("auxPrice"),
        "role": role,
        "transmit": True,
        "filled": state.filled,
        "avgFillPrice": state.average_price,
    }


def _warnings(role: str, state: OrderState) -> List[Record]:
    notices = [IbError(text) for text in state.notices]
    problem = state.problem
    if problem and state.refused:
        problem = IbError(_REFUSED[role], reason=problem)
    return [one.to_record() for one in (*notices, problem) if one]
