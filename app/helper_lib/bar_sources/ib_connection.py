"""A blocking wrapper around the async IB client."""

from __future__ import annotations

import asyncio
from typing import Coroutine, List, TypeVar

from ..ib import IbError, connect_with_free_id, stock
from ..ib.messages import Record
from . import SourceError

Answer = TypeVar("Answer")


class IbConnection:
    def __init__(self, host: str, port: int, client_id: int) -> None:
        self._loop = asyncio.new_event_loop()
        self._client = self._wait_for(connect_with_free_id(host, port, client_id))

    def historical_bars(self, symbol: str, *details: object, **options: object) -> List[Record]:
        return self._wait_for(
            self._client.historical_bars(stock(symbol), *details, **options)  # type: ignore
        )

    def close(self) -> None:
        self._wait_for(self._client.close())
        self._loop.close()

    def _wait_for(self, question: Coroutine[object, object, Answer]) -> Answer:
        try:
            return self._loop.run_until_complete(question)
        except IbError as problem:
            raise SourceError(str(problem)) from None
