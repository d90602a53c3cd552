"""Follows Yahoo Finance's quote stream for the server, which talks to it in JSON lines.

Standard input:  {"action": "subscribe" or "unsubscribe", "symbol": "AAPL"}
Standard output: {"type": "subscribed", "unsubscribed", "tick" or "error", ...}

It runs until it is killed or its standard input ends. Standard error carries logs.
`--probe` reports by its exit status whether this interpreter can run the stream. It doesn't use
the network: offline, every interpreter would look unusable.
"""

import argparse
import json
import logging
import os
import queue
import sys
import threading
import time
from typing import Any, Callable, Dict, List, Optional, Set, Tuple

from helper_lib.websocket_client import ReconnectingWebSocket
from helper_lib.yahoo_quotes import read_quote, yahoo_id

DEFAULT_ADDRESS = "wss://streamer.finance.yahoo.com/?version=2"
# The service forgets a subscription that isn't renewed.
RENEW_SECONDS = 15
# How long a command may wait while no quotes come.
WAIT_SECONDS = 0.2
# Shorter outages recover on their own, without a failover to another provider.
OUTAGE_SECONDS = 10
PRE, REGULAR, POST = 0, 1, 2
MARKET_HOURS = {PRE: "pre", REGULAR: "regular", POST: "post"}

Line = Dict[str, Any]
log = logging.getLogger("quotes")


class QuoteStream:
    def __init__(self, socket: ReconnectingWebSocket, write: Callable[[List[Line]], None]):
        self._socket = socket
        self._write = write
        # The server's symbols by Yahoo's id: BRK.B and BRK-B share one.
        self._symbols: Dict[str, Set[str]] = {}
        self._new: Set[str] = set()
        self._unconfirmed: Set[str] = set()
        self._greeted = 0
        self._renew_at = 0.0
        self._outage_told = False
        self._last_trade: Dict[str, Tuple[int, float, Optional[int]]] = {}
        self._day_volume: Dict[str, int] = {}

    @property
    def idle(self) -> bool:
        return not self._symbols

    def rest(self) -> None:
        """Disconnects until there is a symbol again."""
        self._socket.close()

    def carry_out(self, command: Line) -> None:
        symbol = command["symbol"]
        name = yahoo_id(symbol)
        if command["action"] == "subscribe":
            self._symbols.setdefault(name, set()).add(symbol)
            self._new.add(name)
            # An outage that lasts is reported again, or this symbol would seem merely quiet.
            self._outage_told = False
            self._unconfirmed.add(name)
            return
        self._write([{"type": "unsubscribed", "symbol": symbol}])
        symbols = self._symbols.get(name, set())
        symbols.discard(symbol)
        if symbols:
            return
        if self._symbols.pop(name, None) is not None:
            self._socket.send(json.dumps({"unsubscribe": [name]}))
        self._new.discard(name)
        self._unconfirmed.discard(name)
        self._last_trade.pop(name, None)
        self._day_volume.pop(name, None)

    def pass_on(self) -> None:
        """Forwards received quotes, and keeps the connection and subscriptions alive."""
        messages = self._socket.receive(WAIT_SECONDS)
        self._watch_outage()
        if self._socket.connected:
            self._subscribe()
        ticks = [tick for message in messages for tick in self._read(message)]
        if ticks:
            self._write(ticks)

    def _subscribe(self) -> None:
        now = time.monotonic()
        if self._greeted != self._socket.connections:
            self._greeted = self._socket.connections
            self._renew_at = now
            # Volume traded meanwhile belongs to past bars.
            self._day_volume.clear()
        if now >= self._renew_at:
            self._renew_at = now + RENEW_SECONDS
            self._new.update(self._symbols)
        if self._new:
            self._socket.send(json.dumps({"subscribe": sorted(self._new)}))
            self._new.clear()
        if self._unconfirmed and self._socket.connected and not self._outage_told:
            names = sorted(self._unconfirmed)
            confirmed = [symbol for name in names for symbol in sorted(self._symbols[name])]
            self._unconfirmed.clear()
            self._write([{"type": "subscribed", "symbol": symbol} for symbol in confirmed])

    def _watch_outage(self) -> None:
        since = self._socket.failing_since
        if since is None:
            self._outage_told = False
        elif not self._outage_told and time.monotonic() - since > OUTAGE_SECONDS:
            self._outage_told = True
            # Each symbol is confirmed again once quotes can come.
            self._unconfirmed.update(self._symbols)
            message = f"Yahoo's quote stream can't be reached: {self._socket.failure}"
            self._write([{"type": "error", "message": message}])

    def _read(self, message: str) -> List[Line]:
        try:
            coded = json.loads(message).get("message")
            quote = read_quote(coded) if isinstance(coded, str) else {}
        except (ValueError, AttributeError) as error:
            log.debug("Unreadable quote (%s): %.200s", error, message)
            return []
        name = quote.get("id", "")
        symbols, price, at = self._symbols.get(name), quote.get("price", 0), quote.get("time_ms", 0)
        trade, before = (at, price, quote.get("day_volume")), self._last_trade.get(name)
        if not symbols or not price > 0 or at < (before[0] if before else 1):
            return []  # Unsubscribed, not a price, or older than the latest quote.
        self._last_trade[name] = trade
        tick = {
            "type": "tick",
            "time": at,
            "last_price": price,
            # Uses the last price: the day's range would widen the bar that this tick is added to.
            **dict.fromkeys(("open", "high", "low", "close"), price),
            "volume": self._volume_since_last(name, quote.get("day_volume")),
            # The first quote reports the last trade, maybe days old, and a renewed subscription may
            # repeat it: neither belongs in the current bar.
            "aggregateBar": before is not None and trade != before,
            **reference_prices(quote),
        }
        return [{**tick, "symbol": symbol} for symbol in sorted(symbols)]

    def _volume_since_last(self, name: str, day_volume: Optional[int]) -> int:
        if day_volume is None:
            return 0
        before = self._day_volume.get(name, day_volume)
        self._day_volume[name] = day_volume
        # Daily volume drops on a new day, and at times for pairs with a rolling 24-hour volume.
        return max(0, day_volume - before)


def reference_prices(quote: Line) -> Line:
    """Changes, closes, the order book and the day's volume, as far as the quote has them.

    The change counts from the last close of a regular session. After the close that is today's, and
    only the day's change still counts from the previous one.
    """
    hours, price = quote.get("market_hours", 0), quote["price"]
    change, percent = quote.get("change", 0), quote.get("change_percent", 0)
    last_close = price_before(price, change)
    if hours in (PRE, REGULAR):
        figures = {"prevClose": last_close, "change": change, "changePercent": percent}
    else:
        figures = {
            "prevClose": price_before(price, quote.get("day_change")),
            "afterHoursChange": change,
            "afterHoursChangePercent": percent,
            "regularMarketPrice": last_close,
        }
    figures.update(
        bid=quote.get("bid"), ask=quote.get("ask"), dayVolume=quote.get("day_volume")
    )
    known = {name: value for name, value in figures.items() if value is not None}
    return {"marketHours": MARKET_HOURS.get(hours, hours), **known}


def price_before(price: float, change: Optional[float]) -> Optional[float]:
    """In seven digits: the stream's 32-bit floats have no more."""
    return None if change is None else float(f"{price - change:.7g}")


def write_lines(lines: List[Line]) -> None:
    text = "".join(json.dumps(line, separators=(",", ":")) + "\n" for line in lines)
    try:
        sys.stdout.write(text)
        sys.stdout.flush()
    except BrokenPipeError:
        os._exit(0)  # The server is gone; a normal exit would fail again on the broken pipe.


def read_commands(commands: "queue.SimpleQueue[Optional[Line]]") -> None:
    for line in sys.stdin:
        commands.put(json.loads(line))
    commands.put(None)


def follow(address: str) -> None:
    commands: "queue.SimpleQueue[Optional[Line]]" = queue.SimpleQueue()
    threading.Thread(target=read_commands, args=(commands,), daemon=True).start()
    stream = QuoteStream(ReconnectingWebSocket(address), write_lines)
    while True:
        while stream.idle or not commands.empty():
            if stream.idle:
                stream.rest()
            command = commands.get()
            if command is None:
                return
            stream.carry_out(command)
        stream.pass_on()


def main() -> None:
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("--probe", action="store_true", help="only test this interpreter")
    parser.add_argument("--url", default=DEFAULT_ADDRESS, help="address of the quote stream")
    parser.add_argument("--debug", action="store_true", help="tell on standard error what happens")
    options = parser.parse_args()
    if options.probe:
        if sys.version_info < (3, 9):
            sys.exit(f"Python 3.9 or newer is needed, this is {sys.version.split()[0]}.")
        return
    logging.basicConfig(level=logging.DEBUG if options.debug else logging.WARNING)
    follow(options.url)


if __name__ == "__main__":
    main()
