"""A standard-library WebSocket client for reading a feed of text messages.

`WebSocket` is one connection; `ReconnectingWebSocket` reconnects for as long as it is read. Neither
is thread-safe: a TLS connection must not be read and written at the same time.
"""

import base64
import hashlib
import os
import random
import socket
import ssl
import struct
import time
from typing import List, Optional, Tuple
from urllib.parse import urlsplit

CONNECT_TIMEOUT_SECONDS = 10
MAX_HEADER_BYTES = 64 * 1024
# Far above any real message, so that a corrupt length can't exhaust memory.
MAX_MESSAGE_BYTES = 4 * 1024 * 1024

FIRST_PAUSE_SECONDS = 1
MAX_PAUSE_SECONDS = 30
# A connection that is idle this long is pinged, and dropped if it stays silent.
PING_AFTER_SECONDS = 20
DEAD_AFTER_SECONDS = 40
# A connection counts as stable after its first message, or after lasting this long.
STEADY_AFTER_SECONDS = 5

CONTINUATION, TEXT, BINARY, CLOSE, PING, PONG = 0x0, 0x1, 0x2, 0x8, 0x9, 0xA
ACCEPT_SUFFIX = b"258EAFA5-E914-47DA-95CA-C5AB0DC85B11"


class WebSocketError(OSError):
    """The connection can't be made, was closed or broke the protocol."""


class WebSocket:
    def __init__(self, address: str):
        """Connects to a ws: or wss: address."""
        parts = urlsplit(address)
        if parts.scheme not in ("ws", "wss") or not parts.hostname:
            raise ValueError(f"Expected a ws: or wss: address, not {address!r}.")
        secure = parts.scheme == "wss"
        port = parts.port or (443 if secure else 80)
        self._received = bytearray()
        self._fragments = bytearray()
        self._fragmented = False
        self._closing = ""  # The server's close reason, raised once all earlier messages are read.
        self._socket = socket.create_connection((parts.hostname, port), CONNECT_TIMEOUT_SECONDS)
        try:
            self._socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            if secure:
                self._socket = ssl.create_default_context().wrap_socket(
                    self._socket, server_hostname=parts.hostname
                )
            path = (parts.path or "/") + (f"?{parts.query}" if parts.query else "")
            self._shake_hands(parts.netloc.rpartition("@")[2], path)
        except BaseException:
            self._socket.close()
            raise

    def send(self, text: str) -> None:
        self._send_frame(TEXT, text.encode("utf-8"))

    def ping(self) -> None:
        self._send_frame(PING, b"")

    def receive(self, wait_seconds: float) -> Tuple[List[str], bool]:
        """Returns the complete messages, and whether any data arrived within the wait."""
        early = self._take_messages()  # Messages that arrived with the handshake.
        if early:
            return early, True
        if self._closing:
            raise WebSocketError(self._closing)
        self._socket.settimeout(wait_seconds)
        try:
            chunk = self._socket.recv(256 * 1024)
        except (socket.timeout, ssl.SSLWantReadError):
            return [], False
        if not chunk:
            raise WebSocketError("The connection was closed.")
        self._received += chunk
        return self._take_messages(), True

    def close(self) -> None:
        try:
            self._send_frame(CLOSE, struct.pack(">H", 1000))
        except OSError:
            pass  # The peer has already disconnected.
        self._socket.close()

    def _shake_hands(self, host: str, path: str) -> None:
        key = base64.b64encode(os.urandom(16))
        request = (
            f"GET {path} HTTP/1.1\r\nHost: {host}\r\nUser-Agent: Mozilla/5.0\r\n"
            "Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
            f"Sec-WebSocket-Key: {key.decode()}\r\n\r\n"
        )
        self._socket.sendall(request.encode("ascii"))
        deadline = time.monotonic() + CONNECT_TIMEOUT_SECONDS
        while b"\r\n\r\n" not in self._received:
            remaining = deadline - time.monotonic()
            if remaining <= 0:
                raise WebSocketError("The server didn't answer the handshake in time.")
            self._socket.settimeout(remaining)
            chunk = self._socket.recv(4096)
            if not chunk or len(self._received) > MAX_HEADER_BYTES:
                raise WebSocketError("The server didn't answer the handshake.")
            self._received += chunk
        head, _, rest = bytes(self._received).partition(b"\r\n\r\n")
        self._received = bytearray(rest)
        status, *lines = head.decode("latin-1").split("\r\n")
        if status.split(" ")[1:2] != ["101"]:
            raise WebSocketError(f"The server refused the connection: {status[:200]}")
        headers = {
            name.strip().lower(): value.strip()
            for name, _, value in (line.partition(":") for line in lines)
        }
        expected = base64.b64encode(hashlib.sha1(key + ACCEPT_SUFFIX).digest()).decode()
        if headers.get("sec-websocket-accept") != expected:
            raise WebSocketError("The server's handshake doesn't belong to this connection.")

    def _send_frame(self, kind: int, payload: bytes) -> None:
        length = len(payload)
        if length < 126:
            head = struct.pack(">BB", 0x80 | kind, 0x80 | length)
        elif length < 65536:
            head = struct.pack(">BBH", 0x80 | kind, 0x80 | 126, length)
        else:
            head = struct.pack(">BBQ", 0x80 | kind, 0x80 | 127, length)
        mask = os.urandom(4)
        masked = bytes(byte ^ mask[index & 3] for index, byte in enumerate(payload))
        self._socket.settimeout(CONNECT_TIMEOUT_SECONDS)
        self._socket.sendall(head + mask + masked)

    def _take_messages(self) -> List[str]:
        messages: List[str] = []
        while not self._closing:
            frame = self._take_frame()
            if frame is None:
                break
            final, kind, payload = frame
            if kind == PING:
                self._send_frame(PONG, payload)
            elif kind == CLOSE:
                self._closing = _closing_text(payload)
            elif kind != PONG:
                self._add_fragment(kind, payload)
                if final:
                    messages.append(_decode(bytes(self._fragments)))
                    self._fragments.clear()
                    self._fragmented = False
        return messages

    def _add_fragment(self, kind: int, payload: bytes) -> None:
        if kind not in (CONTINUATION, TEXT, BINARY) or (kind == CONTINUATION) != self._fragmented:
            raise WebSocketError("The server sent a frame that has no place here.")
        self._fragmented = True
        self._fragments += payload
        if len(self._fragments) > MAX_MESSAGE_BYTES:
            raise WebSocketError("The server sent a message that is too long.")

    def _take_frame(self) -> Optional[Tuple[bool, int, bytes]]:
        """Removes one complete frame from the buffer, or returns None if there is none yet."""
        data = self._received
        if len(data) < 2:
            return None
        kind, length, start = data[0] & 0x0F, data[1] & 0x7F, 2
        if data[0] & 0x70 or data[1] & 0x80:
            raise WebSocketError("The server sent a frame that this client didn't agree to.")
        if kind >= CLOSE and (length > 125 or not data[0] & 0x80):
            raise WebSocketError("The server sent a broken control frame.")
        if length >= 126:
            form = ">H" if length == 126 else ">Q"
            start += struct.calcsize(form)
            if len(data) < start:
                return None
            (length,) = struct.unpack_from(form, data, 2)
        if length > MAX_MESSAGE_BYTES:
            raise WebSocketError("The server sent a message that is too long.")
        if len(data) < start + length:
            return None
        payload = bytes(data[start : start + length])
        final = bool(data[0] & 0x80)
        del data[: start + length]
        return final, kind, payload


def _decode(payload: bytes) -> str:
    try:
        return payload.decode("utf-8")
    except UnicodeDecodeError as error:
        raise WebSocketError("The server sent a text that isn't UTF-8.") from error


def _closing_text(payload: bytes) -> str:
    if len(payload) < 2:
        return "The server closed the connection."
    (code,) = struct.unpack_from(">H", payload)
    reason = payload[2:].decode("utf-8", "replace")
    return f"The server closed the connection ({code}{': ' + reason if reason else ''})."


class ReconnectingWebSocket:
    """Connects on the first read, and reconnects after each drop with a backoff of up to 30 s."""

    def __init__(self, address: str):
        self._address = address
        self._connection: Optional[WebSocket] = None
        self._pause_seconds = FIRST_PAUSE_SECONDS
        self._next_attempt_at = 0.0
        self._connected_at = 0.0
        self._received_at = 0.0
        self._pinged = False
        # Incremented on each connect, so that the reader knows to resubscribe.
        self.connections = 0
        # What ended the last connection or attempt.
        self.failure: Optional[str] = None
        # Since when no connection has been stable. A server may accept and then drop each one.
        self.failing_since: Optional[float] = None

    @property
    def connected(self) -> bool:
        return self._connection is not None

    def send(self, text: str) -> None:
        """Sends when connected. A failure shows as a lost connection."""
        if self._connection is not None:
            try:
                self._connection.send(text)
            except OSError as error:
                self._lose(error)

    def receive(self, wait_seconds: float) -> List[str]:
        """Returns the messages received, after at most the wait or one connection attempt."""
        connection = self._connection
        if connection is None:
            self._connect(wait_seconds)
            return []  # On a new connection the caller must subscribe first.
        try:
            texts, received = connection.receive(wait_seconds)
            self._check_life(connection, received)
        except OSError as error:
            self._lose(error)
            return []
        if texts or time.monotonic() - self._connected_at > STEADY_AFTER_SECONDS:
            self._pause_seconds = FIRST_PAUSE_SECONDS
            self.failing_since = None
        return texts

    def close(self) -> None:
        if self._connection is not None:
            self._connection.close()
            self._connection = None

    def _connect(self, wait_seconds: float) -> None:
        pause = self._next_attempt_at - time.monotonic()
        if pause > 0:
            time.sleep(min(pause, wait_seconds))
            return
        try:
            self._connection = WebSocket(self._address)
        except OSError as error:
            self._lose(error)
            return
        self._connected_at = self._received_at = time.monotonic()
        self._pinged = False
        self.connections += 1

    def _check_life(self, connection: WebSocket, received: bool) -> None:
        now = time.monotonic()
        if received:
            self._received_at = now
            self._pinged = False
        elif now - self._received_at > DEAD_AFTER_SECONDS:
            raise WebSocketError("The server fell silent.")
        elif now - self._received_at > PING_AFTER_SECONDS and not self._pinged:
            connection.ping()
            self._pinged = True

    def _lose(self, error: OSError) -> None:
        self.close()
        now = time.monotonic()
        self.failure = str(error) or type(error).__name__
        self.failing_since = self.failing_since or now
        # Up to 25% jitter, so that clients don't all reconnect to a restarted server at once.
        self._next_attempt_at = now + self._pause_seconds * (1 + random.random() / 4)
        self._pause_seconds = min(self._pause_seconds * 2, MAX_PAUSE_SECONDS)
