import asyncio
import os
import sys
import time
import unittest
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib import IbClient, IbError, stock  # noqa: E402
from helper_lib.ib.contracts import Contracts  # noqa: E402
from helper_lib.ib.messages import decode  # noqa: E402
from helper_lib.ib.requests import encode  # noqa: E402
from helper_lib.ib.times import iso_time  # noqa: E402
from helper_lib.ib.wire import field_text, split_fields  # noqa: E402

UNSET = "1.7976931348623157E308"


def open_order(legs="0|0|0", algorithm="", conditions="0", kind="LMT"):
    """A message as the Gateway sends it, with those parts that vary in length."""
    pegged = "|1|0|1|1|NYSE" if kind == "PEG BENCH" else ""
    return (
        f"5|12|265598|AAPL|STK||0|?||SMART|USD|AAPL|NMS|SELL|100|{kind}|94.95|0|GTC||DU1||0|ref|7"
        "|1900000001|1|0|0|||||||||||0||-1|0||||||2147483647|0|0|0|2147483647|3|0|0||5|0||0|None||0"
        f"||||?|0|0||0|0||||||{legs}|2147483647|2147483647|||0||IB|0|0|{algorithm}|0|0|PreSubmitted"
        f"{f'|{UNSET}' * 9}|||||warn \\u05d0|0|0{pegged}|{conditions}|None|{UNSET}||{UNSET}|{UNSET}"
        f"|{UNSET}|{UNSET}|0||||25|0|0|0|0|0|0|0|0|0|{UNSET}|{UNSET}|{UNSET}"
    ).split("|")


class Messages(unittest.TestCase):
    def test_orders_read_right_behind_their_parts_of_varying_length(self):
        leg = "|8314|1|BUY|SMART|0|0||-1"
        cases = {
            "plain": {},
            "algorithm": {"algorithm": "Adaptive|1|adaptivePriority|Normal"},
            "two legs": {"legs": f"2{leg}{leg}|2|1.5||1|NonGuaranteed|1"},
            "conditions": {"conditions": "2|1|a|1|300|265598|SMART|0|3|o|1|20260302 10:00:00|0|1"},
            "pegged": {"kind": "PEG BENCH"},
        }
        for name, parts in cases.items():
            with self.subTest(name):
                kind, order = decode(open_order(**parts))
                self.assertEqual(kind, "openOrder")
                self.assertEqual(
                    (order["orderId"], order["clientId"], order["parentId"]), (12, 7, 5)
                )
                self.assertEqual(order["status"], "PreSubmitted")
                self.assertEqual(order["cashQty"], 25)
                self.assertEqual(order["conditions"], 2 if name == "conditions" else 0)

    def test_unset_numbers_read_as_none(self):
        _, order = decode(open_order())
        for name in ("minQty", "displaySize", "trailStopPrice"):
            self.assertIsNone(order[name], name)
        _, pnl = decode(["94", "3", "-12.5", "7", UNSET])
        self.assertEqual(pnl, {"reqId": 3, "dailyPnL": -12.5, "realizedPnL": None})

    def test_a_refusal_has_no_markup(self):
        text = "Reason:\\u05d0 change in the <br>account's margin (3 < 5)"
        _, refusal = decode(["4", "2", "5", "201", text, ""])
        self.assertEqual(refusal["message"], "Reason:א change in the account's margin (3 < 5)")

    def test_a_message_that_ends_early_is_a_fault(self):
        with self.assertRaisesRegex(ValueError, "openOrder"):
            decode(open_order()[:60])

    def test_share_classes_and_crypto_pairs_have_our_symbols(self):
        self.assertEqual(stock("BRK.B")["symbol"], "BRK B")
        contracts = Contracts()
        share = {"conId": 1, "symbol": "BRK B", "secType": "STK", "currency": "USD"}
        contracts.note({**share, "primaryExchange": "NYSE"})
        self.assertEqual(contracts.describe(share), {"symbol": "BRK.B"})
        pair = {"conId": 2, "symbol": "BTC", "secType": "CRYPTO", "currency": "USD"}
        self.assertEqual(contracts.describe(pair), {"symbol": "BTC-USD"})


class Requests(unittest.TestCase):
    def test_what_could_shift_or_spoil_the_fields_is_refused(self):
        for value in ("A\0100", "é", "two\nlines", float("nan"), float("inf")):
            with self.subTest(value), self.assertRaises(ValueError):
                field_text(value)
        with self.assertRaisesRegex(ValueError, "lmtPrize"):
            encode("placeOrder", {"lmtPrize": 1})

    def test_numbers_are_written_without_exponents(self):
        cases = {
            100.0: "100",
            0.0001: "0.0001",
            0.00001: "0.00001",
            1e21: "1" + "0" * 21,
            0.1: "0.1",
        }
        for number, text in cases.items():
            self.assertEqual(field_text(number), text)


class Lists(unittest.TestCase):
    def test_a_list_without_an_end_is_empty_if_the_gateway_answers_the_next_question(self):
        order, end, time_of_day = open_order(), ["53", "1"], ["49", "1", "1700000000"]
        cases = [
            # The answers to the request for open orders and to the next one, and the listed orders.
            ("complete", [order, end], [], 1),
            ("late", [], [order, end, time_of_day], 1),
            ("no end", [], [time_of_day], 0),
            ("no answer at all", [], [], None),
            ("broken off", [order], [time_of_day], None),
        ]
        for name, listed, next_answer, expected in cases:
            with self.subTest(name), mock.patch("helper_lib.ib.connection.LIST_SECONDS", 0.01):
                answer = asyncio.run(self.list_orders({"16": listed, "49": next_answer}))
                self.assertEqual(answer, expected)

    def test_a_late_answer_is_not_taken_for_the_next_ones(self):
        order, end, time_of_day = open_order(), ["53", "1"], ["49", "1", "1700000000"]

        async def ask_twice():
            client = IbClient("", 0, 1)
            # In the order of the questions: the first list and its end come after we have given up.
            answers = [[], [], [order, end, time_of_day, time_of_day], [order, order, end]]

            async def send(_):
                for fields in answers.pop(0):
                    asyncio.get_running_loop().call_soon(client._dispatch, fields)

            client.send = send
            with self.assertRaises(IbError):
                await client.snapshot("allOpenOrders", timeout=0.1)
            return len(await client.snapshot("allOpenOrders"))

        with mock.patch("helper_lib.ib.connection.LIST_SECONDS", 0.01):
            self.assertEqual(asyncio.run(ask_twice()), 2)

    async def list_orders(self, answers):
        client = IbClient("", 0, 1)

        async def send(message):
            for fields in answers[split_fields(message[4:])[0]]:
                asyncio.get_running_loop().call_soon(client._dispatch, fields)

        client.send = send
        try:
            return len(await client.snapshot("allOpenOrders", timeout=0.1))
        except IbError:
            return None


class Times(unittest.TestCase):
    def test_workstation_times_in_all_their_forms(self):
        cases = {
            "20260302 10:31:02 US/Eastern": "2026-03-02T15:31:02Z",
            "20260702 10:31:02 America/New_York": "2026-07-02T14:31:02Z",
            "20260702 23:31:02 US/Central": "2026-07-03T04:31:02Z",
            "20260302-10:31:02": "2026-03-02T10:31:02Z",
            "20260302 10:31:02 Asia/Jerusalem": "2026-03-02T08:31:02Z",
            "soon": None,
        }
        for text, expected in cases.items():
            self.assertEqual(iso_time(text), expected, text)

    @unittest.skipUnless(hasattr(time, "tzset"), "needs a time zone that a test can set")
    def test_without_a_known_zone_the_clock_of_this_computer_counts(self):
        with mock.patch.dict(os.environ, TZ="Asia/Tokyo"):
            time.tzset()
            self.assertEqual(iso_time("20260302  10:31:02"), "2026-03-02T01:31:02Z")
            self.assertEqual(iso_time("20260302 10:31:02 Nowhere"), "2026-03-02T01:31:02Z")
        time.tzset()


if __name__ == "__main__":
    unittest.main()
