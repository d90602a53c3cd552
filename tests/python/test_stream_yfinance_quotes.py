import base64
import json
import struct
import sys
import unittest
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

import stream_yfinance_quotes as script  # noqa: E402
from helper_lib.yahoo_quotes import read_quote, shortest_float  # noqa: E402


def varint(value):
    data = b""
    while value > 127:
        data += bytes([value & 127 | 128])
        value >>= 7
    return data + bytes([value])


def record(symbol="AAPL", price=230.1, at=1_700_000_000_000, hours=1, volume=None, **floats):
    """A quote's record; `floats` are named f8, f12 … by their field."""
    data = b"\x0a" + varint(len(symbol)) + symbol.encode()
    data += b"\x15" + struct.pack("<f", price) + b"\x18" + varint(at * 2)
    if hours:
        data += b"\x38" + varint(hours)
    if volume is not None:
        data += b"\x48" + varint(volume * 2)
    for name, value in floats.items():
        data += varint(int(name[1:]) * 8 + 5) + struct.pack("<f", value)
    # A field that nobody reads, in the length-prefixed form.
    return base64.b64encode(data + b"\x22\x03USD").decode()


def message(**fields):
    return json.dumps({"type": "pricing", "message": record(**fields)})


class FakeSocket:
    """Stands in for the connection: messages in, sent texts out."""

    def __init__(self):
        self.connections, self.connected = 1, True
        self.failure, self.failing_since = None, None
        self.incoming, self.sent = [], []

    def send(self, text):
        self.sent.append(json.loads(text))

    def receive(self, wait_seconds):
        incoming, self.incoming = self.incoming, []
        return incoming


class QuoteRecordTest(unittest.TestCase):
    def test_prices_have_the_digits_that_were_meant(self):
        for price in (230.1, 0.1234, 94745.08, 123456.78, 5, 1e-7, 16777216):
            with self.subTest(price):
                self.assertEqual(shortest_float(struct.pack("<f", price)), price)

    def test_refuses_what_is_no_record(self):
        whole = base64.b64decode(record())
        broken = {
            "cut off": base64.b64encode(whole[:-2]).decode(),
            "not base64": "}{",
            "endless number": base64.b64encode(b"\x18" + b"\xff" * 12).decode(),
            "wrong type": base64.b64encode(b"\x10\x05").decode(),
            "not a number": record(price=float("nan")),
        }
        for name, coded in broken.items():
            with self.subTest(name), self.assertRaises(ValueError):
                read_quote(coded)


class QuoteStreamTest(unittest.TestCase):
    def setUp(self):
        self.clock = mock.patch.object(script, "time", mock.Mock(monotonic=lambda: self.now))
        self.clock.start()
        self.addCleanup(self.clock.stop)
        self.now = 1000.0
        self.socket = FakeSocket()
        self.lines = []
        self.stream = script.QuoteStream(self.socket, self.lines.extend)

    def subscribe(self, *symbols):
        for symbol in symbols:
            self.stream.carry_out({"action": "subscribe", "symbol": symbol})

    def ticks(self, *messages):
        self.lines.clear()
        self.socket.incoming = list(messages)
        self.stream.pass_on()
        return self.lines

    def test_words_each_session_as_its_readers_expect(self):
        self.subscribe("AAPL")
        self.stream.pass_on()
        self.ticks(message(at=1))
        cases = {
            "regular": (
                dict(hours=1, volume=5000, f12=2.1, f8=0.92, f23=230.09, f25=230.11),
                dict(marketHours="regular", prevClose=228, change=2.1, changePercent=0.92,
                     bid=230.09, ask=230.11, dayVolume=5000),
            ),
            # The change counts from yesterday's close, which is also the previous one.
            "pre": (
                dict(hours=0, f12=2.1, f8=0.92),
                dict(marketHours="pre", prevClose=228, change=2.1, changePercent=0.92),
            ),
            # The change counts from today's close, and the day's from the previous one.
            "post": (
                dict(hours=2, f12=-0.4, f8=-0.17, f46=2.1),
                dict(marketHours="post", prevClose=228, afterHoursChange=-0.4,
                     afterHoursChangePercent=-0.17, regularMarketPrice=230.5),
            ),
        }
        for at, (name, (fields, figures)) in enumerate(cases.items(), 2):
            with self.subTest(name):
                price = dict.fromkeys(("last_price", "open", "high", "low", "close"), 230.1)
                # The day's range and opening must not reach the bar.
                quote = message(at=at, f10=240, f11=210, f15=215, **fields)
                self.assertEqual(
                    self.ticks(quote),
                    [dict(type="tick", symbol="AAPL", time=at, volume=0,
                          aggregateBar=True, **price, **figures)],
                )

    def test_tells_the_previous_close_of_a_share_below_a_cent(self):
        quote = dict(price=0.00045, change=0.00003)
        self.assertEqual(script.reference_prices(quote)["prevClose"], 0.00042)

    def test_makes_bars_of_new_trades_only(self):
        self.subscribe("AAPL")
        self.stream.pass_on()
        quotes = {
            "the last trade before somebody subscribed": (dict(volume=100), False),
            "the same, told again": (dict(volume=100, f23=230.0), False),
            "another price": (dict(volume=100, price=231), True),
            "more volume": (dict(volume=150, price=231), True),
            "a later time": (dict(volume=150, price=231, at=1_700_000_000_001), True),
        }
        for name, (fields, makes_bar) in quotes.items():
            with self.subTest(name):
                self.assertEqual(self.ticks(message(**fields))[0]["aggregateBar"], makes_bar)

    def test_counts_the_volume_since_the_line_before(self):
        self.subscribe("AAPL", "BRK.B")
        self.stream.pass_on()
        volumes = [
            tick["volume"]
            for tick in self.ticks(
                message(volume=1000, at=1),
                message(volume=1250, at=2),
                message(at=2),
                message(volume=1300, at=3),
                message(volume=200, at=4),  # A new day.
                message(volume=260, at=5),
                message(symbol="BRK-B", volume=90, at=5),
            )
        ]
        self.assertEqual(volumes, [0, 250, 0, 50, 0, 60, 0])
        self.assertEqual(self.lines[-1]["symbol"], "BRK.B")
        # What was traded while the connection was lost belongs to bars that are past.
        self.socket.connections += 1
        self.stream.pass_on()
        self.assertEqual(self.ticks(message(volume=9000, at=6))[0]["volume"], 0)

    def test_drops_what_is_late_unasked_or_unreadable(self):
        self.subscribe("AAPL")
        self.stream.pass_on()
        texts = [message(symbol="MSFT"), "<html>", "[]", '{"message": "AAAA"}', '{"message": 5}']
        self.assertEqual(self.ticks(*texts, message(price=0)), [])
        prices = [tick["last_price"] for tick in self.ticks(message(), message(price=1, at=5))]
        self.assertEqual(prices, [230.1])

    def test_keeps_its_subscriptions(self):
        self.subscribe("AAPL", "MSFT")
        self.stream.pass_on()
        self.assertEqual(self.socket.sent, [{"subscribe": ["AAPL", "MSFT"]}])
        self.assertEqual([line["type"] for line in self.lines], ["subscribed"] * 2)

        # Asked for again: confirmed again.
        self.lines.clear()
        self.subscribe("MSFT")
        self.stream.pass_on()
        self.assertEqual(self.lines, [{"type": "subscribed", "symbol": "MSFT"}])

        self.stream.carry_out({"action": "unsubscribe", "symbol": "MSFT"})
        self.assertEqual(self.socket.sent[-1], {"unsubscribe": ["MSFT"]})
        for reason in ("renewal", "new connection"):
            with self.subTest(reason):
                self.socket.sent.clear()
                self.stream.pass_on()
                self.assertEqual(self.socket.sent, [])
                if reason == "renewal":
                    self.now += 15
                else:
                    self.socket.connections += 1
                self.stream.pass_on()
                self.assertEqual(self.socket.sent, [{"subscribe": ["AAPL"]}])

    def test_serves_both_spellings_of_a_share_class(self):
        self.subscribe("BRK-B", "BRK.B")
        self.stream.pass_on()
        self.assertEqual([line["symbol"] for line in self.lines], ["BRK-B", "BRK.B"])
        for at, symbols in enumerate((["BRK-B", "BRK.B"], ["BRK-B"]), 1):
            ticks = self.ticks(message(symbol="BRK-B", at=at))
            self.assertEqual([tick["symbol"] for tick in ticks], symbols)
            self.stream.carry_out({"action": "unsubscribe", "symbol": symbols[-1]})
        self.assertEqual(self.socket.sent, [{"subscribe": ["BRK-B"]}, {"unsubscribe": ["BRK-B"]}])

    def test_reports_a_long_outage_once_and_confirms_after_it(self):
        self.subscribe("AAPL")
        self.stream.pass_on()

        def fail(seconds):
            """The server accepts every other connection, and drops it at once."""
            self.lines.clear()
            self.socket.failure, self.socket.failing_since = "dropped", self.now
            for _ in range(seconds):
                self.now += 1
                self.socket.connected = not self.socket.connected
                self.socket.connections += self.socket.connected
                self.stream.pass_on()
            return self.lines

        def recover():
            self.lines.clear()
            self.socket.connected, self.socket.failing_since = True, None
            self.socket.connections += 1
            self.stream.pass_on()
            return self.lines

        message = "Yahoo's quote stream can't be reached: dropped"
        self.assertEqual(fail(30), [{"type": "error", "message": message}])
        self.assertEqual(recover(), [{"type": "subscribed", "symbol": "AAPL"}])
        # A short one heals unseen.
        self.assertEqual(fail(5), [])
        self.assertEqual(recover(), [])


if __name__ == "__main__":
    unittest.main()
