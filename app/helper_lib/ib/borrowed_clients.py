"""Connections that borrow another client's id: IB lets only that id modify or cancel its orders."""

from __future__ import annotations

import asyncio
from contextlib import asynccontextmanager
from typing import AsyncIterator

from .client import IbClient
from .errors import CLIENT_ID_IN_USE, IbError

CONNECT_SECONDS = 4.0
# The Gateway reserves a client id briefly after its connection closes.
PAUSES_SECONDS = (0, 0.3, 0.7)


class BorrowedClients:
    def __init__(self, host: str, port: int) -> None:
        self._address = (host, port)
        # Serialized, so that requests for one client's orders don't compete for its id.
        self._turn = asyncio.Lock()

    @asynccontextmanager
    async def borrow(self, client_id: int) -> AsyncIterator[IbClient]:
        async with self._turn:
            client = await self._connect(client_id)
            try:
                yield client
            finally:
                await client.close()

    async def _connect(self, client_id: int) -> IbClient:
        for pause in PAUSES_SECONDS:
            await asyncio.sleep(pause)
            client = IbClient(*self._address, client_id)
            try:
                await client.open(CONNECT_SECONDS)
                return client
            except IbError as problem:
                if problem.code != CLIENT_ID_IN_USE:
                    raise
        raise IbError("IB_ORDER_OF_ANOTHER_PROGRAM", client=client_id)
