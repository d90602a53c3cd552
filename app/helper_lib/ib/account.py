"""What is known about one account, gathered from all our connections."""

from __future__ import annotations

import asyncio
import time
from contextlib import suppress
from copy import deepcopy
from typing import Awaitable, Callable, List

from .client import IbClient
from .contracts import Contracts, is_combination
from .errors import IbError
from .fill_file import FillFile
from .ledger import OrderLedger, is_of_today
from .messages import Record
from .portfolio import Portfolio
from .refusal_guard import RefusalGuard
from .unseen_fills import describe_reading, estimate_unseen_fills, note_fill

# A busy account may change during each reading.
MAX_READINGS = 3
COMMISSIONS_SECONDS = 0.5
# The server waits for 3 seconds.
COMPARE_SECONDS = 2.0


class Account:
    """The first account of a login. The Gateway reports the orders and fills of the others, too, but
    only the first one's positions, so nothing else counts.
    """

    def __init__(
        self,
        number: str,
        placing_client_id: int,
        contracts: Contracts,
        on_changed: Callable[[], None],
        fill_file: FillFile,
    ) -> None:
        self.number = number
        self.ledger = OrderLedger(placing_client_id, contracts, self._change)
        self.guard = RefusalGuard(self._note_refusal)
        self._contracts = contracts
        self._on_changed = on_changed
        self._changes = 0
        self._fill_file = fill_file
        saved = fill_file.load()
        self.ledger.restore(saved)
        self._last_reading: Record = saved.get("reading", {"orders": [], "held": {}})
        self._start_portfolio()

    def _start_portfolio(self) -> None:
        self.portfolio = Portfolio(self.number, self._contracts, self._change)

    def _change(self) -> None:
        self._changes += 1
        self._on_changed()

    async def follow(self, client: IbClient) -> None:
        """Reads the positions of a new connection."""
        self._start_portfolio()
        await _unless_refused(self._read_fills(client))
        await self.portfolio.follow(client)
        self._is_compared = not self._last_reading["orders"]
        if not self._is_compared:
            # Only the first list of fills waits a moment for it: IB can take a minute to send bars.
            self._comparing = asyncio.create_task(self._add_unseen_fills(client))
            self._wait_until = time.monotonic() + COMPARE_SECONDS

    async def _add_unseen_fills(self, client: IbClient) -> None:
        with suppress(IbError):
            listed = self.own(await _unless_refused(client.open_orders()))
            # One of them may have filled just now.
            await _unless_refused(self._read_fills(client))
            # Others may arrive while IB sends bars.
            reading, held = deepcopy(self._last_reading), self.portfolio.held_shares()
            for order in reading["orders"]:
                # Some may have filled before anybody read the account again, and not all earlier fills
                # are known.
                known = self.ledger.open_order(order)["remaining"]
                order["remaining"] = min(order["remaining"], known)
            async for fill, realized in estimate_unseen_fills(client, reading, listed, held):
                note_fill(self._last_reading, fill, self.ledger.add_fill(fill))
                commission = {"execId": fill["execId"], "commission": 0, "realizedPnL": realized}
                self.ledger.on_message("commission", commission)
            self._is_compared = True

    def on_message(self, name: str, record: Record) -> None:
        if not self._is_own(record):
            return
        if name == "execution":
            self._take_fill(record)
        else:
            self.ledger.on_message(name, record)
            self.portfolio.on_message(name, record)

    def _is_own(self, record: Record) -> bool:
        return (record.get("account") or self.number) == self.number

    def own(self, records: List[Record]) -> List[Record]:
        """Leaves out what belongs to the login's other accounts."""
        return [one for one in records if self._is_own(one)]

    def _take_fill(self, fill: Record) -> None:
        # IB reports the fill of a whole combination beside those of its contracts.
        if is_combination(fill):
            return
        shares = self.ledger.add_fill(fill)
        note_fill(self._last_reading, fill, shares)
        # IB may still correct one of an earlier day, which the reported positions include.
        if shares and is_of_today(fill):
            self.portfolio.add_fill(fill, shares)

    async def _read_fills(self, client: IbClient) -> List[Record]:
        fills = self.own(await client.executions())
        for fill in fills:
            self._take_fill(fill)
        self.portfolio.settle()
        return fills

    async def read(self, client: IbClient) -> Record:
        """Returns the positions, orders and fills of one moment."""
        await self._contracts.look_up(client, self.portfolio.held)
        await self.portfolio.follow_instruments(client)
        try:
            trades = await self._read_trades(client)
        except IbError as refusal:
            if refusal.code is None:
                raise
            trades = refusal.to_reply()
        # No message can arrive between the two.
        snapshot = self.portfolio.snapshot()
        await self._save()
        return {
            "success": True,
            "account": {**snapshot, "clockAheadSeconds": client.clock_ahead_seconds},
            "trades": trades,
        }

    async def _read_trades(self, client: IbClient) -> Record:
        """Reads again if anything has changed meanwhile."""
        for _ in range(MAX_READINGS):
            changes = self._changes
            # The fills come last: they show which of the orders have filled since they were listed.
            listed = self.own(await client.open_orders())
            ended = self.own(await _unless_refused(client.completed_orders()))
            await _unless_refused(self._read_fills(client))
            await self._contracts.look_up(
                client,
                lambda: [*listed, *ended, *self.ledger.records(), *self.portfolio.held()],
            )
            if self._changes == changes:
                break
        if self._is_compared:  # else the app may close before the unseen fills are known
            self._last_reading = describe_reading(listed, self.portfolio, self.ledger)
        return self.ledger.trades(listed, ended)

    async def executions(self, client: IbClient) -> List[Record]:
        if not self._is_compared:
            await asyncio.wait({self._comparing}, timeout=max(0, self._wait_until - time.monotonic()))
        await self._read_fills(client)
        for _ in range(5):
            # They follow the fills.
            if not self.ledger.lacks_commissions():
                break
            await asyncio.sleep(COMMISSIONS_SECONDS / 5)
        await self._contracts.look_up(client, self.ledger.records)
        await self._save()
        return self.ledger.executions()

    def _note_refusal(self, order: Record, reason: str) -> None:
        self.ledger.refuse(order, reason)
        # IB lists it no more, and perhaps nobody looks before the app ends.
        self._saving = asyncio.create_task(self._save())

    async def _save(self) -> None:
        await self._fill_file.save({**self.ledger.to_saved(), "reading": self._last_reading})


async def _unless_refused(reading: Awaitable[List[Record]]) -> List[Record]:
    """A list that the Gateway refuses, as one that is read-only may do, doesn't hold up the others."""
    try:
        return await reading
    except IbError as refusal:
        if refusal.code is None:
            raise
        return []
