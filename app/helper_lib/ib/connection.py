"""One connection to the Gateway under one client id: handshake, requests and responses."""

from __future__ import annotations

import asyncio
from typing import Any, Callable, Dict, List, Mapping, Optional, Set

from .errors import CLIENT_ID_IN_USE, INVALID_REQUEST, IbError, IbNotConnected, is_notice
from .messages import Record, decode
from .pacing import MessagePacer
from .requests import encode
from .wire import MAX_FRAME_BYTES, PROTOCOL_VERSION, greeting, split_fields

Listener = Callable[[str, Record], None]

CONNECT_SECONDS = 10.0
ANSWER_SECONDS = 12.0
# How long a list may take to begin, and how long where its end has been missing before.
LIST_SECONDS = 2.0
ENDLESS_LIST_SECONDS = 0.1

# By request: the message of each row, and the one that ends them. All other responses are one message,
# named like the request.
_ROWS = {
    "contractDetails": ("contractDetails", "contractDetailsEnd"),
    "openOrders": ("openOrder", "openOrdersEnd"),
    "allOpenOrders": ("openOrder", "openOrdersEnd"),
    "completedOrders": ("completedOrder", "completedOrdersEnd"),
    "executions": ("execution", "executionsEnd"),
}
_MAY_LACK_END = set(_ROWS) - {"contractDetails"}


class _Answer:
    """Collects the rows of one request until its last message."""

    def __init__(self, request: str, request_id: Optional[int] = None) -> None:
        self.request = request
        self.request_id = request_id
        self._rows, self._last = _ROWS.get(request, (request, request))
        # How many answers to earlier requests, which nobody awaits any more, come first.
        self.earlier = 0
        self.records: List[Record] = []
        self.done: asyncio.Future[List[Record]] = asyncio.get_running_loop().create_future()

    def take(self, name: str, record: Record) -> None:
        if name == self._last and self.earlier > 0:
            self.earlier -= 1
            return
        if name == self._rows:
            self.records.append(record)
        if name == self._last:
            self.finish()

    def finish(self) -> None:
        if not self.done.done():
            self.done.set_result(self.records)

    def fail(self, problem: IbError) -> None:
        if not self.done.done():
            self.done.set_exception(problem)


class IbConnection:
    """`listeners` receive (name, fields) for every message that isn't a response to a request."""

    def __init__(self, host: str, port: int, client_id: int) -> None:
        self.host = host
        self.port = port
        self.client_id = client_id
        self.accounts: List[str] = []
        self.listeners: Set[Listener] = set()
        # Why the connection ended; None while it is open.
        self.ended: Optional[IbError] = None
        # The Gateway's last error before it accepts requests.
        self._refusal: Optional[IbNotConnected] = None
        self.has_ended = asyncio.Event()
        self._next_id = 0
        self._answers: List[_Answer] = []
        # Questions for the time that have had no answer yet.
        self._times_due = 0
        # Whether the answer to a request that nobody awaits any more may still come.
        self._is_behind = False
        # Requests whose empty lists have had no end.
        self._endless: Set[str] = set()
        self._streams: Dict[int, Listener] = {}
        self._snapshot_turn = asyncio.Lock()
        self._pacer = MessagePacer()
        self._reader: Optional[asyncio.StreamReader] = None
        self._writer: Optional[asyncio.StreamWriter] = None
        self._receiving: Optional[asyncio.Task[None]] = None

    async def __aenter__(self) -> IbConnection:
        await self.open()
        return self

    async def __aexit__(self, *_: object) -> None:
        await self.close()

    async def open(self, timeout: float = CONNECT_SECONDS) -> None:
        """Connects and waits until the Gateway accepts requests."""
        try:
            await asyncio.wait_for(self._handshake(), timeout)
        except asyncio.TimeoutError:
            await self.close()
            raise self._unreachable("no answer in time") from None
        except OSError as problem:
            await self.close()
            raise self._unreachable(str(problem)) from None
        except BaseException:
            await self.close()
            raise
        self._receiving = asyncio.create_task(self._receive())

    async def close(self) -> None:
        if self._receiving:
            self._receiving.cancel()
        self.end(IbNotConnected("Not connected: the connection was closed."))
        if self._writer:
            self._writer.close()
            try:
                await self._writer.wait_closed()
            except OSError:
                pass  # the peer closed first

    def end(self, problem: IbError) -> None:
        """Marks the connection as lost, with this reason."""
        if self.ended:
            return
        self.ended = problem
        self.has_ended.set()
        for answer in self._answers:
            answer.fail(problem)
        self._emit("ended", {"message": str(problem)})

    def next_id(self) -> int:
        """Orders and requests share one id sequence, so that an error's id is unambiguous."""
        self._next_id += 1
        return self._next_id - 1

    async def send(self, *messages: bytes) -> None:
        """Sends the messages together. When this raises, none of them was sent."""
        await self._pacer.take(len(messages))
        if self.ended or not self._writer or self._writer.transport.is_closing():
            raise self.ended or IbNotConnected("Not connected to IB Gateway.")
        self._writer.write(b"".join(messages))

    async def ask(
        self, request: str, values: Mapping[str, Any], timeout: float = ANSWER_SECONDS
    ) -> List[Record]:
        """Sends a request and returns the rows of the response that carries its id."""
        request_id = self.next_id()
        answer = _Answer(request, request_id)
        return await self._await_answer(answer, {**values, "reqId": request_id}, timeout)

    async def snapshot(
        self, request: str, values: Mapping[str, Any] = {}, timeout: float = ANSWER_SECONDS
    ) -> List[Record]:
        """Returns the rows of a response without an id; concurrent ones couldn't be told apart."""
        async with self._snapshot_turn:
            if self._is_behind:
                # The Gateway answers in order: after this, nothing old is left.
                await self._await_answer(_Answer("currentTime"), {}, timeout)
                self._is_behind = False
            return await self._await_answer(_Answer(request), values, timeout)

    async def _await_answer(
        self, answer: _Answer, values: Mapping[str, Any], timeout: float
    ) -> List[Record]:
        self._answers.append(answer)
        try:
            await self.send(encode(answer.request, values))
            if answer.request == "currentTime":
                answer.earlier = self._times_due
                self._times_due += 1
            if answer.request in _MAY_LACK_END:
                await self._end_if_empty(answer, timeout)
            return await asyncio.wait_for(answer.done, timeout)
        except asyncio.TimeoutError:
            raise IbError(
                f"IB Gateway did not answer within {timeout:g} s ({answer.request})."
            ) from None
        finally:
            self._answers.remove(answer)
            if answer.request_id is None and (not answer.done.done() or answer.done.cancelled()):
                self._is_behind = True

    async def _end_if_empty(self, answer: _Answer, timeout: float) -> None:
        """Some Gateways send no end of a list while it is empty, and some never answer about
        completed orders. One that answers the next question instead has nothing to list.
        """
        is_endless = answer.request in self._endless
        await asyncio.wait(
            {answer.done}, timeout=ENDLESS_LIST_SECONDS if is_endless else LIST_SECONDS
        )
        if answer.done.done():
            return
        await self._await_answer(_Answer("currentTime"), {}, timeout - LIST_SECONDS)
        if not (answer.done.done() or answer.records):
            self._endless.add(answer.request)
            answer.finish()

    async def start_stream(
        self, request: str, values: Mapping[str, Any], listener: Listener
    ) -> int:
        """Sends a request whose messages, errors included, go to the listener from now on."""
        request_id = self.next_id()
        self._streams[request_id] = listener
        await self.send(encode(request, {**values, "reqId": request_id}))
        return request_id

    async def stop_stream(self, request: str, request_id: int) -> None:
        if self._streams.pop(request_id, None):
            await self.send(encode(request, {"reqId": request_id}))

    async def _handshake(self) -> None:
        self._reader, self._writer = await asyncio.open_connection(self.host, self.port)
        self._writer.write(greeting())
        fields = await self._read_fields()
        version = int(fields[0]) if fields and fields[0].isdigit() else 0
        if version != PROTOCOL_VERSION:
            raise IbError(
                f"IB Gateway speaks API version {version} where {PROTOCOL_VERSION} is needed."
                " Please update it."
            )
        self._writer.write(encode("startApi", {"clientId": self.client_id}))
        while not (self._next_id and self.accounts):
            name, record = decode(await self._read_fields())
            if name == "nextOrderId":
                self._next_id = max(1, int(record["orderId"] or 0))
            elif name == "managedAccounts":
                self.accounts = [one for one in record["accounts"].split(",") if one]
            elif name == "error" and record["code"] == CLIENT_ID_IN_USE:
                raise IbError(
                    f"Error {CLIENT_ID_IN_USE}: client id is already in use ({self.client_id}).",
                    CLIENT_ID_IN_USE,
                )
            elif name == "error" and not is_notice(record["code"], record["message"]):
                message = f"API connection failed: {record['message']}"
                self._refusal = IbNotConnected(message, record["code"])
        self._refusal = None

    async def _read_fields(self) -> List[str]:
        assert self._reader
        try:
            size = int.from_bytes(await self._reader.readexactly(4), "big")
            if size > MAX_FRAME_BYTES:
                raise self._unreachable(f"a message of {size} bytes arrived")
            return split_fields(await self._reader.readexactly(size))
        except (asyncio.IncompleteReadError, ConnectionError):
            raise self._unreachable("peer closed connection") from None

    async def _receive(self) -> None:
        try:
            while True:
                self._dispatch(await self._read_fields())
        except IbError as problem:
            self.end(problem)
        except Exception as fault:  # a listener raised: fail visibly, don't just stop reading
            self.end(IbNotConnected(f"API connection failed: {fault!r}"))

    def _dispatch(self, fields: List[str]) -> None:
        try:
            name, record = decode(fields)
        except ValueError as problem:
            self._emit("unreadable", {"message": str(problem)})
            return
        if name == "currentTime":
            self._times_due -= 1
        request_id = record.get("reqId")
        if request_id in self._streams:
            self._streams[request_id](name, record)
            return
        if name == "error":
            self._handle_error(record)
            return
        answered = [one for one in self._answers if one.request_id == request_id]
        for answer in answered:
            answer.take(name, record)
        if request_id is None or not answered:
            self._emit(name, record)

    def _handle_error(self, record: Record) -> None:
        request_id, code, message = record["reqId"], record["code"], record["message"]
        if request_id == -1 and code == INVALID_REQUEST:
            # A request without an id is rejected without one, e.g. by a read-only Gateway.
            request_id = None
        answered = [one for one in self._answers if one.request_id == request_id]
        if not answered or is_notice(code, message):
            self._emit("error", record)
        for answer in answered:
            if not is_notice(code, message):
                answer.fail(IbError(message, code))

    def _emit(self, name: str, record: Record) -> None:
        for listener in list(self.listeners):
            listener(name, record)

    def _unreachable(self, reason: str) -> IbNotConnected:
        return self._refusal or IbNotConnected(
            f"API connection failed at {self.host}:{self.port}: {reason}. Make sure API port and"
            " socket clients are enabled in IB Gateway or TWS."
        )
