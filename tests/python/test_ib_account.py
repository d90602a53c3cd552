import sys
import unittest
from datetime import date
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import eastern_instant  # noqa: E402
from helper_lib.ib.account import AccountView  # noqa: E402
from helper_lib.ib.contracts import Contracts  # noqa: E402
from helper_lib.ib.ledger import OrderLedger, day_start  # noqa: E402
from helper_lib.ib.position import PositionSize  # noqa: E402

SHARE = {"conId": 1, "symbol": "AAPL", "localSymbol": "AAPL", "secType": "STK", "currency": "USD"}
SHARE["primaryExchange"] = "NASDAQ"


class Figures(unittest.TestCase):
    def test_the_sum_of_all_currencies_counts_and_stays_up_to_date(self):
        view = AccountView("DU1", Contracts(), on_positions_changed=lambda: None)
        messages = [
            ("NetLiquidation", "1000", "EUR", "DU1"),
            ("UnrealizedPnL", "7", "USD", "DU1"),
            ("UnrealizedPnL", "12", "BASE", "DU1"),
            ("UnrealizedPnL", "20", "BASE", "DU1"),
            ("UnrealizedPnL", "5", "EUR", "DU1"),
            ("NetLiquidation", "1", "EUR", "DU2"),
        ]
        for values in messages:
            names = ("key", "value", "currency", "account")
            view.on_message("accountValue", dict(zip(names, values)))
        figures = view.snapshot()
        self.assertEqual(
            [figures[name] for name in ("netLiquidation", "baseCurrency", "unrealizedPnL")],
            [1000, "EUR", 20],
        )


def report(exec_id, time="20260302 10:31:02 US/Eastern", **more):
    order = {"permId": 9, "clientId": 1, "orderId": 3, "account": "DU1", "orderRef": ""}
    figures = {"side": "BOT", "shares": 5, "price": 10, "avgPrice": 10, "cumQty": 5}
    return {**SHARE, **order, **figures, "execId": exec_id, "time": time, **more}


class FillsOfTheDay(unittest.TestCase):
    def test_a_fill_counts_until_midnight_in_new_york_though_the_gateway_lists_it_no_more(self):
        evening = report("a.01.01", "20260301 23:30:00 UTC")  # 18:30 in New York
        morning = report("b.01.01", "20260302 15:31:02 UTC")
        corrected = report("b.01.02", morning["time"], price=11)
        late = report("c.01.01", "20260302 22:30:00 UTC")
        steps = [
            # Minutes after midnight in New York, the account, the Gateway's list, what counts, and
            # how much of it is of today.
            (11 * 60, "DU1", [evening, morning], "a.01.01 b.01.01", 1),
            (17 * 60, "DU1", [], "b.01.01", 1),
            (17 * 60 + 31, "DU1", [corrected, late], "b.01.02 c.01.01", 2),
            (17 * 60 + 32, "DU1", [morning, late], "b.01.02 c.01.01", 2),
            (24 * 60 - 1, "DU1", [late], "b.01.02 c.01.01", 2),
            (24 * 60, "DU1", [late], "c.01.01", 0),
            (24 * 60 + 1, "DU2", [], "", 0),
        ]
        ledger = OrderLedger(1, Contracts(), on_changed=lambda: None)
        for minutes, account, listed, expected, of_today in steps:
            now = eastern_instant(date(2026, 3, 2), minutes)
            with self.subTest(minutes=minutes), mock.patch("time.time", lambda: now):
                counted = ledger.update_fills(account, listed)
                self.assertEqual(" ".join(sorted(one["execId"] for one in counted)), expected)
                self.assertEqual(len(ledger.executions()), len(counted))
                self.assertEqual(len(ledger.executions(since=day_start())), of_today)


class CorrectedFills(unittest.TestCase):
    def test_the_last_correction_holds_with_all_known_figures(self):
        first, second = report("a.01.01"), report("a.01.02", price=11)
        booked = {"execId": "a.01.01", "commission": 1, "realizedPnL": 7}
        rebooked = {"execId": "a.01.02", "commission": 2, "realizedPnL": None}
        for fills in ([first, second], [second, first]):
            for figures in ([booked, rebooked], [rebooked, booked]):
                ledger = OrderLedger(1, Contracts(), on_changed=lambda: None)
                ledger.on_message("execution", fills[0])
                ledger.on_message("execution", fills[1])
                for one in figures:
                    ledger.on_message("commission", one)
                for fill in [*ledger.executions(), *self.read_again(ledger, fills)]:
                    names = ("execId", "price", "commission", "realizedPnL")
                    self.assertEqual([fill[name] for name in names], ["a.01.02", 11, 2, 7])
                self.assertFalse(ledger.lacks_commissions())

    def read_again(self, ledger, fills):
        ledger.update_fills("DU1", fills)
        return ledger.executions()


class PositionSizes(unittest.TestCase):
    def test_each_fill_counts_once_whether_the_portfolio_knows_it_or_not(self):
        cases = {
            # The size before, then what is heard and the size after it.
            "a late portfolio": (100, "fill -100 0, report 100 0, report 0 0"),
            "an early portfolio": (0, "report 40 40, fill 40 40, fill 60 100, report 100 100"),
            "two fills": (0, "fill 40 40, fill 60 100, report 40 100, report 100 100"),
            "one of two fills heard": (0, "fill 40 40, report 100 100, fill 60 100"),
            "there and back": (0, "fill 100 100, fill -100 0, report 100 0, report 0 0, fill 9 9"),
            "and again": (0, "fill 9 9, fill -9 0, fill 9 9, report 9 9, report 0 9, report 9 9"),
            "fractions": (0, "fill 0.1 0.1, fill 0.2 0.3, report 0.3 0.3, report 0 0"),
            "shares moved in": (100, "report 150 150, wait, report 150 150, settle, fill -150 0"),
            "a fill taken back": (0, "fill 10 10, wait, report 0 10, settle, report 0 0"),
        }
        for name, (held, story) in cases.items():
            clock = [0.0]
            size = PositionSize(held, lambda: clock[0])
            for step in story.split(", "):
                with self.subTest(name, step=step):
                    if step == "wait":
                        clock[0] += 60
                    elif step == "settle":
                        size.settle()
                    else:
                        event, shares, expected = step.split()
                        getattr(size, event)(float(shares))
                        self.assertEqual(size.shares, float(expected))

    def test_a_correction_replaces_the_shares_of_its_fill(self):
        view = AccountView("DU1", Contracts(), on_positions_changed=lambda: None)
        fill = {**SHARE, "side": "BOT", "price": 10}
        old = {**fill, "account": "DU1", "execId": "a.01.01", "shares": 30}
        new = {**old, "execId": "a.02.01", "shares": 50}
        view.take_fills([old])
        held = {**old, "position": 30, "marketPrice": 10, "marketValue": 300, "averageCost": 10}
        view.on_message("portfolioValue", {**held, "unrealizedPnL": 0, "realizedPnL": 0})
        view.on_message("accountDownloadEnd", {"account": "DU1"})
        view.take_fills([old, new])
        view.on_message("execution", new)
        self.assertEqual(view.snapshot()["positions"][0]["position"], 80)
        view.take_fills([old, {**new, "execId": "a.02.02", "shares": 40}, new])
        position = view.snapshot()["positions"][0]
        self.assertEqual((position["position"], position["marketValue"]), (70, 700))


if __name__ == "__main__":
    unittest.main()
