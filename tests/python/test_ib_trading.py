import asyncio
import sys
import unittest
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib import IbError  # noqa: E402
from helper_lib.ib.errors import IbUncertain  # noqa: E402
from helper_lib.ib.orders import order_group  # noqa: E402
from helper_lib.ib.refusal_guard import RefusalGuard  # noqa: E402
from helper_lib.ib.trading import cancel_order, change_order, submit_group  # noqa: E402
from helper_lib.ib.wire import split_fields  # noqa: E402

KINDS = {"3": "place", "4": "cancel"}
ENTRY, STOP = 1, 2


def status(order_id, word, filled=0, why_held=""):
    values = {"orderId": order_id, "status": word, "filled": filled, "avgFillPrice": None}
    return "orderStatus", {**values, "whyHeld": why_held}


def refusal(order_id, code, message):
    return "error", {"reqId": order_id, "code": code, "message": message}


def terms(order_id, limit=None, quantity=100):
    values = {"lmtPrice": limit, "auxPrice": None, "totalQuantity": quantity, "permId": 9}
    return "openOrder", {"orderId": order_id, **values}


def execution(order_id, filled):
    return "execution", {"orderId": order_id, "cumQty": filled, "avgPrice": 10.5}


async def settle():
    """Waits for all other tasks."""
    while tasks := asyncio.all_tasks() - {asyncio.current_task()}:
        await asyncio.gather(*tasks)
        await asyncio.sleep(0)


class Gateway:
    """Replies to each message by script: {("place", 1): [the replies]}."""

    client_id = 1
    ended = None

    def __init__(self, script, is_awake=True):
        self.script = script
        self.is_awake = is_awake
        self.listeners = set()
        self.received = []

    async def send(self, *messages):
        for message in messages:
            kind, *fields = split_fields(message[4:])
            command = (KINDS[kind], int(fields[0 if kind == "3" else 1]))
            self.received.append(command)
            for name, record in self.script.get(command, []):
                asyncio.get_running_loop().call_soon(self.push, name, record)

    def push(self, name, record):
        for listener in list(self.listeners):
            listener(name, record)

    async def own_open_orders(self):
        return []

    async def check_alive(self):
        await asyncio.sleep(0 if self.is_awake else 60)


class Trading(unittest.TestCase):
    def check(self, question, expected):
        """The answer, or a part of the text with which it fails."""
        if isinstance(expected, IbError):
            with self.assertRaisesRegex(type(expected), str(expected)):
                asyncio.run(question)
        else:
            self.assertEqual(asyncio.run(question), expected)

    def test_an_order_counts_as_cancelled_only_when_it_is(self):
        cases = [
            ([status(1, "Cancelled")], "Cancelled"),
            ([status(1, "PendingCancel"), refusal(1, 202, "Order Canceled")], "Cancelled"),
            ([status(1, "PendingCancel")], "PendingCancel"),
            ([status(1, "Submitted", 40)], IbUncertain("IB_NOT_CONFIRMED")),
            ([status(1, "Filled", 100)], IbError("IB_FILLED_BEFORE_CANCEL")),
            ([refusal(1, 10148, "can not be cancelled")], IbError("can not be cancelled")),
        ]
        for replies, expected in cases:
            with self.subTest(replies):
                self.check(cancel_order(Gateway({("cancel", 1): replies}), 1, 0.05), expected)

    def test_a_change_that_ib_refuses_after_the_gateways_word_is_refused(self):
        values = {"orderId": 1, "lmtPrice": 9, "auxPrice": None, "totalQuantity": 100}
        changed = terms(1, 9)
        cases = [
            ([terms(1, 8), changed], changed[1]),
            ([changed, refusal(1, 201, "Order rejected")], IbError("Order rejected")),
            ([terms(1, 8)], IbUncertain("IB_NOT_CONFIRMED")),
        ]
        for replies, expected in cases:
            with self.subTest(replies):
                self.check(change_order(Gateway({("place", 1): replies}), values, 0.05), expected)


class Submissions(unittest.TestCase):
    def submit(self, gateway, **more):
        payload = {"symbol": "AAPL", "side": "buy", "orderType": "market", "quantity": 100}
        prices = {"limitPrice": None, "stopPrice": None}
        group = order_group({**payload, **prices, **more}, ENTRY, "DU1")
        # This Gateway sends all replies at once.
        with mock.patch("helper_lib.ib.trading.REASON_SECONDS", 0):
            return asyncio.run(submit_group(gateway, group, 0.2))

    def test_a_fill_is_known_without_a_status(self):
        entry = self.submit(Gateway({("place", 1): [terms(1), execution(1, 100)]}))[ENTRY]
        self.assertEqual((entry.status, entry.filled, entry.average_price), ("Filled", 100, 10.5))

    def test_an_unknown_order_type_is_refused(self):
        with self.assertRaisesRegex(IbError, "Unknown order type: pegged"):
            self.submit(Gateway({}), orderType="pegged", limitPrice=10)

    def test_exits_stay_until_the_entry_is_gone(self):
        refused = [status(STOP, "Inactive"), refusal(STOP, 201, "No stop today")]
        gateway = Gateway({("place", STOP): [terms(ENTRY), execution(ENTRY, 100), *refused]})
        states = self.submit(gateway, stopLossTriggerPrice=9)
        self.assertEqual(states[ENTRY].status, "Filled")
        self.assertEqual(str(states[STOP].problem), "No stop today")
        self.assertEqual(gateway.received, [("place", ENTRY), ("place", STOP)])

        silent = [terms(ENTRY), execution(ENTRY, 100), status(STOP, "Inactive")]
        states = self.submit(Gateway({("place", STOP): silent}), stopLossTriggerPrice=9)
        self.assertIn("Inactive", str(states[STOP].problem))

        target = [status(2, "PreSubmitted")]
        refused = [status(3, "Inactive"), refusal(3, 201, "No stop today")]
        gateway = Gateway({("place", 3): [status(ENTRY, "Submitted"), *target, *refused]})
        with self.assertRaisesRegex(IbUncertain, "No stop today"):
            self.submit(gateway, stopLossTriggerPrice=9, takeProfitPrice=12)
        self.assertEqual(gateway.received[3:], [("cancel", ENTRY)])

    def test_an_order_that_waits_for_the_open_is_accepted(self):
        notice = refusal(
            1,
            399,
            "Order Message:\nBUY 100 AAPL\nWarning: your order will not be placed at the exchange "
            "until 2026-12-31 09:30:00 US/Eastern.",
        )
        state = self.submit(Gateway({("place", 1): [notice, status(1, "PreSubmitted")]}))[1]
        self.assertEqual((state.accepted, state.problem), (True, None))
        self.assertEqual((state.works_from, state.notices), ("2026-12-31T14:30:00Z", []))

    def test_an_order_message_refuses_nothing(self):
        text = "Order Message:\nBUY 100 AAPL\nThe order is larger than usual for this account."
        state = self.submit(Gateway({("place", 1): [refusal(1, 399, text), terms(1)]}))[1]
        self.assertEqual((state.problem, state.notices), (None, [text]))

    def test_a_short_sale_that_waits_for_shares_is_accepted(self):
        notice = refusal(1, 404, "Order held while securities are located.")
        held = [status(1, "Inactive", why_held="locate")]
        for replies in (held, [status(1, "Inactive"), notice]):
            with self.subTest(replies):
                state = self.submit(Gateway({("place", 1): replies}), side="sell")[1]
                self.assertEqual((state.accepted, state.refused), (True, False))

    def test_a_symbol_in_other_letters_is_refused_before_anything_is_sent(self):
        gateway = Gateway({})
        with self.assertRaisesRegex(IbError, "printable ASCII only, not 'שךק'"):
            self.submit(gateway, symbol="שךק", stopLossTriggerPrice=9)
        self.assertEqual(gateway.received, [])

    def test_nothing_is_released_while_the_gateway_sleeps(self):
        gateway = Gateway({}, is_awake=False)
        with self.assertRaisesRegex(IbError, "IB_ORDER_NOT_PLACED"):
            self.submit(gateway, stopLossTriggerPrice=9)
        self.assertEqual(gateway.received, [("place", ENTRY), ("cancel", ENTRY), ("cancel", STOP)])


class Refusals(unittest.TestCase):
    """Of orders that IB had accepted."""

    def test_an_order_that_ib_cancels_by_itself_is_reported(self):
        reason = refusal(1, 202, "Order Canceled - reason:No shares")
        self.assertEqual(
            asyncio.run(self.watch([status(1, "Cancelled"), reason])),
            (["Order Canceled - reason:No shares"], []),
        )

    def test_an_inactive_order_is_cancelled_once_its_reason_is_known(self):
        inactive, reason = status(1, "Inactive"), refusal(1, 201, "No stop today")
        found = refusal(1, 404, "Order held while securities are located.")
        old = [refusal(1, 201, "No change"), status(1, "Submitted")]
        cases = [
            # The Gateway's messages, how long a reason may take, and the reason that is reported.
            ([reason, inactive], 60, "No stop today"),
            ([inactive, reason], 60, "No stop today"),
            ([*old, inactive, reason], 60, "No stop today"),
            ([inactive], 0, "IB refused the order (Inactive)."),
            ([inactive, found], 60, None),
            ([status(1, "Cancelled"), refusal(1, 202, "Order Canceled - reason:")], 60, None),
            ([status(1, "Inactive", why_held="locate")], 60, None),
            ([inactive, status(1, "Submitted")], 60, None),
        ]
        for replies, seconds, expected in cases:
            waits = mock.patch("helper_lib.ib.refusal_guard.REASON_SECONDS", seconds)
            with self.subTest(replies), waits:
                self.assertEqual(
                    asyncio.run(self.watch(replies)),
                    ([expected], [("cancel", 1)]) if expected else ([], []),
                )

    def test_a_refused_order_is_cancelled_once_and_again_if_it_comes_to_life(self):
        inactive, reason = status(1, "Inactive"), refusal(1, 201, "No stop today")
        impossible = refusal(1, 10148, "OrderId 1 that needs to be cancelled can not be cancelled")
        cancel = ("cancel", 1)
        cases = [
            # The replies to a cancel, what follows, and the number of cancels.
            ([inactive, impossible], [], 1),
            ([impossible, status(1, "Cancelled")], [], 1),
            ([impossible], [inactive, status(1, "Submitted")], 2),
        ]
        for replies, later, cancels in cases:
            with self.subTest(replies, later=later):
                reasons, received = asyncio.run(self.watch([inactive, reason], replies, later))
                self.assertEqual(set(reasons), {"No stop today"})
                self.assertEqual(received, [cancel] * cancels)

    def test_a_new_order_with_the_id_of_a_refused_one_is_left_alone(self):
        async def place_twice():
            gateway = Gateway({})
            guard = RefusalGuard(lambda *_: None)
            await guard.follow(gateway)
            payload = {"symbol": "AAPL", "side": "buy", "orderType": "market", "quantity": 100}
            group = order_group({**payload, "limitPrice": None}, 1, "DU1")
            for outcome in (status(1, "Inactive"), status(1, "Submitted")):
                with guard.suspended(group):
                    gateway.push(*refusal(1, 201, "No stop today"))
                    gateway.push(*outcome)
                await settle()
            return gateway.received

        self.assertEqual(asyncio.run(place_twice()), [("cancel", 1)])

    def test_after_a_reconnect_no_refused_order_works_on(self):
        async def reconnect(found):
            lost, back = Gateway({}), Gateway({})
            reasons = []
            guard = RefusalGuard(lambda _, reason: reasons.append(reason))
            await guard.follow(lost)
            lost.send = mock.AsyncMock(side_effect=IbError("Not connected."))
            for message in (terms(1), status(1, "Inactive"), refusal(1, 201, "No stop today")):
                lost.push(*message)
            await settle()

            async def list_orders():
                for message in (terms(1), found):
                    back.push(*message)

            back.own_open_orders = list_orders
            await guard.follow(back)
            await settle()
            return set(reasons), back.received

        for found in (status(1, "Inactive"), status(1, "PreSubmitted")):
            expected = ({"No stop today"}, [("cancel", 1)])
            self.assertEqual(asyncio.run(reconnect(found)), expected, found)

    async def watch(self, replies, to_cancel=None, later=()):
        cancelled = [refusal(1, 202, "Order Canceled"), status(1, "Cancelled")]
        gateway = Gateway({("cancel", 1): to_cancel or cancelled})
        reasons = []
        guard = RefusalGuard(lambda _, reason: reasons.append(reason))
        await guard.follow(gateway)
        payload = {"symbol": "AAPL", "side": "buy", "orderType": "market", "quantity": 100}
        with guard.suspended(order_group({**payload, "limitPrice": None}, 1, "DU1")):
            gateway.push(*status(1, "Submitted"))
        for messages in (replies, later):
            for name, record in messages:
                gateway.push(name, record)
                await asyncio.sleep(0)
            await settle()
        return reasons, gateway.received


if __name__ == "__main__":
    unittest.main()
