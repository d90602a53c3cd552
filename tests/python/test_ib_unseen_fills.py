import asyncio
import sys
import unittest
from datetime import datetime
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib.errors import IbError  # noqa: E402
from helper_lib.ib.unseen_fills import estimate_unseen_fills, note_fill  # noqa: E402

SHARE = {"conId": 1, "symbol": "AAPL", "secType": "STK", "currency": "USD"}


def at(text):
    """Epoch seconds of a time in New York's winter."""
    return datetime.fromisoformat(f"2026-03-{text}-05:00").timestamp()


def order(number, action, kind, price, outside=True, remaining=100, parent=0):
    terms = {"action": action, "orderType": kind, "price": price, "outsideRth": outside}
    amount = {"remaining": remaining, "totalQuantity": remaining}
    ids = {"permId": number, "clientId": 1, "orderId": number, "parentId": parent}
    return {**SHARE, **terms, **amount, **ids}


TARGET, STOP = order(1, "SELL", "LMT", 110), order(2, "SELL", "STP LMT", 95, outside=False)


class Market:
    """Each price is a bar of its own; none if IB refuses them."""

    def __init__(self, prices):
        self._prices = prices

    async def historical_bars(self, *_):
        if self._prices is None:
            raise IbError("No market data permissions.", 162)
        return [{"time": at(time), "high": one, "low": one} for time, one in self._prices]


class UnseenFills(unittest.TestCase):
    def estimate(self, prices, held=0, orders=(TARGET, STOP), listed=(), sold=0, cost=100):
        reading = {"orders": orders, "held": {"1": [100, 100]}, "at": at("02T15:55")}
        note_fill(reading, SHARE, -sold)
        now = {"1": [held, cost]} if held else {}

        async def find():
            fills = estimate_unseen_fills(Market(prices), reading, list(listed), now)
            return [(one["side"], one["price"], one["time"], profit) async for one, profit in fills]

        return asyncio.run(find())

    def test_the_exit_that_the_market_reached_first_has_filled(self):
        fell = ("02T15:55", 90), ("02T17:00", 94), ("03T09:30", 94.5), ("03T10:00", 111)
        rose = ("02T17:00", 94), ("02T17:05", 110.5), ("03T09:30", 90)
        rose_at_once = ("02T15:55", 110.5), ("02T17:00", 105)
        for prices, fill in (
            # A stop sleeps outside regular hours, and the reading's own bar may be older than it.
            (fell, ("SLD", 95, "20260303-14:35:00", -500)),
            (rose, ("SLD", 110, "20260302-22:10:00", 1000)),
            (rose_at_once, ("SLD", 110, "20260302-21:00:00", 1000)),
        ):
            with self.subTest(prices):
                self.assertEqual(self.estimate(prices), [fill])

    def test_what_is_explained_or_in_doubt_is_no_fill(self):
        rise = [("02T17:05", 111)]
        for name, found in {
            "the shares are still there": self.estimate(rise, held=100),
            "the Gateway lists the fill": self.estimate(rise, sold=100),
            "the orders are still open": self.estimate(rise, listed=[TARGET, STOP]),
            "too few shares have gone": self.estimate(rise, held=50),
            "a split has put shares together": self.estimate(
                rise, held=33, cost=300, orders=[order(1, "SELL", "LMT", 110, remaining=50)]
            ),
            "either exit may have filled": self.estimate(None),
        }.items():
            self.assertEqual(found, [], name)
        self.assertEqual(len(self.estimate(None, orders=[TARGET])), 1)

    def test_each_order_fills_once(self):
        halves = [order(number, "SELL", "LMT", 110 + number, remaining=50) for number in (1, 2)]
        prices = [("02T17:05", 111), ("02T17:10", 111), ("03T10:00", 112)]
        found = [price for _, price, _, _ in self.estimate(prices, orders=halves)]
        self.assertEqual(found, [111, 112])

    def test_orders_of_both_sides_may_have_filled(self):
        stop = order(1, "SELL", "STP LMT", 95, parent=9)
        target = order(2, "SELL", "LMT", 101, parent=9)
        entry = order(3, "BUY", "LMT", 98, remaining=30)
        prices = [("02T17:05", 98), ("02T17:10", 94), ("03T10:00", 102)]
        found = [one[:2] for one in self.estimate(prices, held=30, orders=[stop, target, entry])]
        self.assertEqual(found, [("BOT", 98), ("SLD", 95)])

    def test_a_bracket_sells_its_shares_once(self):
        legs = [
            order(number, "SELL", kind, price, remaining=50, parent=parent)
            for number, parent, kind, price in (
                (1, 8, "STP LMT", 100),
                (2, 8, "LMT", 105),
                (3, 9, "STP LMT", 90),
                (4, 9, "LMT", 106),
            )
        ]
        found = self.estimate([("03T10:00", 99), ("03T10:05", 106)], orders=legs)
        self.assertEqual([price for _, price, _, _ in found], [100, 106])

    def test_an_entry_has_filled_if_its_exits_still_wait(self):
        entry = order(3, "BUY", "LMT", 98)
        own_stop = order(4, "SELL", "STP LMT", 90, parent=3)
        orders, fall = [STOP, entry, own_stop], [("02T17:05", 97), ("03T10:00", 94)]
        bought, sold = ("BOT", 98), ("SLD", 95)
        for name, prices, listed, fills in (
            ("a stop-loss has sold as many", fall, [own_stop], [bought, sold]),
            ("somebody has sold as many elsewhere", fall, [STOP, own_stop], [bought]),
            ("IB has no prices", None, [own_stop], [bought]),
            ("IB's prices don't show it", [("02T17:05", 98.01)], [own_stop], [bought]),
            ("only a part has filled", fall, [{**own_stop, "totalQuantity": 40}], []),
            ("it was cancelled with them", fall, [], []),
        ):
            found = self.estimate(prices, 100, orders, listed)
            self.assertEqual([one[:2] for one in found], fills, name)
        with mock.patch("helper_lib.ib.unseen_fills.ENTRY_SECONDS", 0):
            found = self.estimate(fall, 100, orders, [own_stop])
        self.assertEqual([one[:2] for one in found], [bought], "the prices come too late")
        smaller = {**own_stop, "totalQuantity": 40}
        self.assertEqual(self.estimate(fall, 100, [STOP, entry, smaller], [STOP, smaller]), [])

    def test_no_symbol_waits_for_the_prices_of_another(self):
        async def find_first(slow):
            async def send_bars(contract, *_):
                if contract["conId"] == slow:
                    await asyncio.Event().wait()
                return [{"time": at("02T17:05"), "high": 111, "low": 111}]

            orders = [{**TARGET, "conId": one, "permId": one} for one in (1, 2)]
            held = {"1": [100, 100], "2": [100, 100]}
            reading = {"orders": orders, "held": held, "at": at("02T15:55")}
            fills = estimate_unseen_fills(mock.Mock(historical_bars=send_bars), reading, [], {})
            fill, _ = await asyncio.wait_for(fills.__anext__(), 10)
            return fill["conId"]

        self.assertEqual([asyncio.run(find_first(slow)) for slow in (1, 2)], [2, 1])

    def test_no_exit_fills_without_its_entry(self):
        entries = order(3, "BUY", "LMT", 98, remaining=11), order(5, "BUY", "LMT", 96, remaining=10)
        target = order(6, "SELL", "LMT", 105, remaining=10, parent=5)
        prices = [("03T10:00", 97), ("03T10:05", 106)]
        self.assertEqual(self.estimate(prices, held=101, orders=[*entries, target]), [])

    def test_an_entry_opens_a_position_without_a_result(self):
        entry = order(3, "BUY", "LMT", 98, remaining=50)
        found = self.estimate([("02T17:05", 97)], held=150, orders=[entry, TARGET])
        self.assertEqual(found, [("BOT", 98, "20260302-22:10:00", 0)])


if __name__ == "__main__":
    unittest.main()
