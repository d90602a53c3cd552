"""Reads accounts and trades on them, over persistent connections."""

from __future__ import annotations

import asyncio
from contextlib import AsyncExitStack, asynccontextmanager
from typing import Any, AsyncIterator, Callable, Dict, List, Mapping, Optional, Tuple

from .account import Account
from .borrowed_clients import BorrowedClients
from .client import IbClient
from .contracts import Contracts
from .errors import IbError, IbNotConnected
from .fill_file import FillFile
from .ledger import HELD
from .messages import Record
from .order_changes import change_with_exits
from .orders import GroupOrder, order_group
from .session import IbSession
from .trading import OrderState, cancel_order, submit_group

# The server waits 5 seconds longer than the timeout that it gives an order, and at least 20.
CONNECT_SECONDS = 4.0
CONTRACT_SECONDS = 3.0
MIN_WAIT_SECONDS = 2.0
CONFIRM_SECONDS = 6.0

_REFUSED = {
    "parent": "IB_ORDER_REFUSED",
    "take-profit": "IB_TAKE_PROFIT_REFUSED",
    "stop-loss": "IB_STOP_LOSS_REFUSED",
}


class TradingDesk:
    """Three client ids share the work: one reads, one places orders, and one listens. The listener
    receives every client's orders if it is the Gateway's master client id.

    After a reconnect, another login may answer at the same address. So each command names the account
    that it is meant for, and fails on a connection to any other.

    `on_trouble` receives the reason for a disconnect, or an error for a malformed message. The fills
    are kept in `data_folder`.
    """

    def __init__(
        self,
        host: str,
        port: int,
        client_ids: Tuple[int, int, int],
        on_changed: Callable[[], None],
        on_trouble: Callable[[IbError], None],
        data_folder: Optional[str] = None,
    ) -> None:
        self._address = (host, port)
        self._reading, self._placing, _ = client_ids
        self._on_changed = on_changed
        self._on_trouble = on_trouble
        self._contracts = Contracts()
        self._data_folder = data_folder
        self._accounts: Dict[str, Account] = {}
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

    async def read(self, number: str) -> Record:
        client = await self._client(self._reading, number)
        return await self._accounts[number].read(client)

    async def executions(self, number: Optional[str] = None) -> List[Record]:
        """Returns the fills of the last days. Without a number, those of the connected account."""
        client = await self._client(self._reading, number)
        return await self._accounts[client.accounts[0]].executions(client)

    async def submit(self, number: str, payload: Mapping[str, Any], seconds: float) -> Record:
        client = await self._client(self._placing, number)
        contract_id = await self._find_contract(number, payload["symbol"])
        left = max(seconds - CONNECT_SECONDS - CONTRACT_SECONDS, MIN_WAIT_SECONDS)
        async with AsyncExitStack() as turn:
            try:
                await asyncio.wait_for(turn.enter_async_context(self._sending), MIN_WAIT_SECONDS)
            except asyncio.TimeoutError:
                raise IbNotConnected("IB_ORDER_NOT_PLACED") from None
            first_id = client.next_id()
            client.next_id(), client.next_id()  # for the two exits
            group = order_group(payload, first_id, number, contract_id)
            with self._accounts[number].guard.suspended(group):
                states = await submit_group(client, group, left, turn.aclose)
        placed = [(order, states[order.values["orderId"]]) for order in group]
        return {
            "success": True,
            "orders": [_submitted(order, state) for order, state in placed],
            "warnings": [one for order, state in placed for one in _warnings(order.role, state)],
        }

    async def cancel(self, number: str, order_id: int) -> Record:
        async with self._owner_of(number, order_id) as (client, order, _):
            status = await cancel_order(client, order["orderId"], CONFIRM_SECONDS)
        return {"success": True, "status": status}

    async def modify(
        self, number: str, order_id: int, price: Optional[float], quantity: Optional[int]
    ) -> Record:
        """What isn't given stays as IB has it now."""
        async with self._owner_of(number, order_id) as (client, order, exits):
            ledger = self._accounts[number].ledger
            await self._contracts.look_up(client, lambda: [order])
            order, *exits = (
                {**one, "filled": ledger.open_order(one)["filled"]} for one in (order, *exits)
            )
            changed = await change_with_exits(
                client, order, exits, price, quantity, CONFIRM_SECONDS
            )
        return {"success": True, "order": ledger.open_order(changed)}

    async def _find_contract(self, number: str, symbol: str) -> int:
        """Returns the id of a US share's contract; what closes a position is sent without asking."""
        held = self._accounts[number].portfolio.contract_of(symbol)
        if held:
            return held
        client = await self._client(self._reading, number)
        try:
            search = self._contracts.find_us_share(client, symbol)
            return await asyncio.wait_for(search, CONTRACT_SECONDS)
        except asyncio.TimeoutError:
            raise IbNotConnected("IB_ORDER_NOT_PLACED") from None

    async def _client(self, client_id: int, number: Optional[str] = None) -> IbClient:
        try:
            client = await asyncio.wait_for(self._sessions[client_id].client(), CONNECT_SECONDS)
        except asyncio.TimeoutError:
            host, port = self._address
            raise IbNotConnected("IB_NOT_CONNECTED", address=f"{host}:{port}") from None
        return _meant(client, number)

    async def _prepare(self, client: IbClient) -> None:
        account = self._account_of(client)
        client.listeners.add(account.on_message)
        client.listeners.add(self._hear_fault)
        if client.client_id == self._placing:
            await account.guard.follow(client)
        if client.client_id == self._reading:
            await account.follow(client)

    def _account_of(self, client: IbClient) -> Account:
        number = client.accounts[0]
        if number not in self._accounts:
            file = FillFile(self._data_folder, number, self._on_trouble)
            self._accounts[number] = Account(
                number, self._placing, self._contracts, self._on_changed, file
            )
        return self._accounts[number]

    def _hear_fault(self, name: str, record: Record) -> None:
        if name == "unreadable":
            self._on_trouble(IbError(record["message"]))

    @asynccontextmanager
    async def _owner_of(
        self, number: str, order_id: int
    ) -> AsyncIterator[Tuple[IbClient, Record, List[Record]]]:
        """A connection under the client id that placed the order (IB takes changes and cancels
        from no other), the order, and its open exits."""
        reader = await self._client(self._reading, number)
        account = self._accounts[number]
        listed = account.own(await reader.open_orders())
        order = account.ledger.find(listed, order_id)
        async with self._connection_of(order["clientId"] or 0, number) as owner:
            if owner.client_id == 0:
                # These orders were entered in TWS. Requesting them assigns their order ids; without
                # one, a modification would place a new order.
                listed = await owner.own_open_orders()
                order = account.ledger.find(listed, order_id)
            family = (order["clientId"], order["orderId"])
            # The Gateway may list an order twice.
            exits = {
                one["permId"]: one
                for one in listed
                if one["parentId"] and (one["clientId"], one["parentId"]) == family
            }
            yield owner, order, list(exits.values())

    @asynccontextmanager
    async def _connection_of(self, client_id: int, number: str) -> AsyncIterator[IbClient]:
        if client_id in self._sessions:
            yield await self._client(client_id, number)
        else:
            async with self._borrowed_clients.borrow(client_id) as client:
                yield _meant(client, number)


def _meant(client: IbClient, number: Optional[str]) -> IbClient:
    """Returns the connection if it leads to the account with this number; None stands for any."""
    if number not in (None, client.accounts[0]):
        raise IbNotConnected("OTHER_ACCOUNT")
    return client


def _submitted(order: GroupOrder, state: OrderState) -> Record:
    terms = order.values
    return {
        "orderId": terms["orderId"],
        "brokerOrderId": state.terms and state.terms["permId"],
        "status": HELD if state.is_held else state.status or "PendingSubmit",
        "type": terms["orderType"],
        "action": terms["action"],
        "lmtPrice": terms["lmtPrice"],
        "auxPrice": terms.get("auxPrice"),
        "role": order.role,
        "transmit": True,
        "filled": state.filled,
        "avgFillPrice": state.average_price,
        "worksFrom": state.works_from,
    }


def _warnings(role: str, state: OrderState) -> List[Record]:
    notices = [IbError(text) for text in state.notices]
    problem = state.problem
    if problem and state.refused:
        problem = IbError(_REFUSED[role], reason=problem)
    return [one.to_record() for one in (*notices, problem) if one]
