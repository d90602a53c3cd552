"""Keeps one client id connected, reconnecting after a drop and the Gateway's daily restart."""

from __future__ import annotations

import asyncio
from typing import Awaitable, Callable, Optional

from .client import IbClient
from .errors import (
    CONNECTIVITY_LOST,
    CONNECTIVITY_RESTORED,
    CONNECTIVITY_RESTORED_DATA_LOST,
    IbError,
    IbNotConnected,
)
from .messages import Record

FIRST_RETRY_SECONDS = 1.0
MAX_RETRY_SECONDS = 15.0
# A silently dropped connection, as after system sleep, is detected within this time.
HEARTBEAT_SECONDS = 30.0


class IbSession:
    """`on_connected` prepares each new connection (subscriptions, listeners) before it is used.
    `on_lost` receives the reason for a disconnect or a failed attempt; if it changes `client_id`,
    the retry is immediate.
    """

    def __init__(
        self,
        host: str,
        port: int,
        client_id: int,
        on_connected: Callable[[IbClient], Awaitable[None]],
        on_lost: Callable[[IbError], None],
    ) -> None:
        self.host = host
        self.port = port
        self.client_id = client_id
        self._on_connected = on_connected
        self._on_lost = on_lost
        self._attempt: asyncio.Future[IbClient] = asyncio.get_running_loop().create_future()
        self._retry = asyncio.Event()
        # Set while the Gateway is reachable but its own link to IB is down.
        self._cut_off: Optional[str] = None
        self._keeping = asyncio.create_task(self._keep())

    async def client(self) -> IbClient:
        """Returns the open connection. Without one, retries at once and raises if that fails."""
        self._retry.set()
        client = await asyncio.shield(self._attempt)
        if self._cut_off:
            raise IbNotConnected(f"Not connected to IB: {self._cut_off}")
        return client

    async def _keep(self) -> None:
        delay = FIRST_RETRY_SECONDS
        while True:
            client = IbClient(self.host, self.port, self.client_id)
            client.listeners.add(lambda name, record: self._handle_event(client, name, record))
            self._cut_off = None
            try:
                await client.open()
                await self._on_connected(client)
                self._attempt.set_result(client)
                delay = FIRST_RETRY_SECONDS
                await self._watch(client)
            except Exception as fault:
                problem = (
                    fault
                    if isinstance(fault, IbError)
                    else IbError(f"API connection failed: {fault!r}")
                )
                if not self._attempt.done():
                    self._attempt.set_exception(problem)
                    self._attempt.exception()  # marks it as retrieved: nobody may be awaiting it
                # From here on, a caller triggers the next attempt and waits for it.
                self._attempt = asyncio.get_running_loop().create_future()
                self._retry.clear()
                self._on_lost(problem)
            finally:
                await client.close()
            if self.client_id != client.client_id:
                continue
            try:
                await asyncio.wait_for(self._retry.wait(), delay)
            except asyncio.TimeoutError:
                delay = min(delay * 2, MAX_RETRY_SECONDS)

    async def _watch(self, client: IbClient) -> None:
        """Never returns; raises the error that ended the connection."""
        while not client.ended:
            try:
                await asyncio.wait_for(client.has_ended.wait(), HEARTBEAT_SECONDS)
            except asyncio.TimeoutError:
                try:
                    await client.check_alive()
                except IbError as problem:
                    raise IbNotConnected(f"API connection failed: {problem}") from None
        raise client.ended

    def _handle_event(self, client: IbClient, name: str, record: Record) -> None:
        if name != "error":
            return
        if record["code"] == CONNECTIVITY_LOST:
            self._cut_off = record["message"]
        elif record["code"] == CONNECTIVITY_RESTORED:
            self._cut_off = None
        elif record["code"] == CONNECTIVITY_RESTORED_DATA_LOST:
            # The subscriptions are gone; a new connection resubscribes.
            client.end(IbNotConnected("API connection failed: IB dropped the subscriptions."))
