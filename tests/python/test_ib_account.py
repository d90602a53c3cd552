import asyncio
import sys
import unittest
from datetime import date
from pathlib import Path
from unittest import mock

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.eastern_time import eastern_instant  # noqa: E402
from helper_lib.ib.account import Account  # noqa: E402
from helper_lib.ib.contracts import Contracts  # noqa: E402
from helper_lib.ib.fill_file import FillFile  # noqa: E402
from helper_lib.ib.ledger import OrderLedger  # noqa: E402
from helper_lib.ib.position import PositionSize  # noqa: E402

SHARE = {"conId": 1, "symbol": "AAPL", "localSymbol": "AAPL", "secType": "STK", "currency": "USD"}
SHARE["primaryExchange"] = "NASDAQ"


async def open_account():
    trouble = unittest.TestCase().fail
    return Account("DU1", 1, Contracts(), lambda: None, FillFile(None, "DU1", trouble))


class Figures(unittest.TestCase):
    def test_the_sum_of_all_currencies_counts_and_stays_up_to_date(self):
        account = asyncio.run(open_account())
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
            account.on_message("accountValue", dict(zip(names, values)))
        figures = account.portfolio.snapshot()
        self.assertEqual(
            [figures[name] for name in ("netLiquidation", "baseCurrency", "unrealizedPnL")],
            [1000, "EUR", 20],
        )

    def test_a_position_that_fills_turn_around_has_no_cost_until_the_gateway_tells_it(self):
        account = asyncio.run(open_account()).portfolio
        prices = {"marketPrice": 12, "marketValue": -24, "averageCost": 10}
        results = {"unrealizedPnL": -4, "realizedPnL": 0}
        account.on_message("portfolioValue", {**SHARE, **prices, **results, "position": -2})
        account.on_message("accountDownloadEnd", {})
        account.settle()
        for bought, held, cost in ((1, -1, 10), (4, 3, None)):
            account.add_fill({**SHARE, "price": 12}, bought)
            (position,) = account.snapshot()["positions"]
            self.assertEqual((position["position"], position["averageCost"]), (held, cost))


def report(exec_id, time="20260302 10:31:02 US/Eastern", **more):
    order = {"permId": 9, "clientId": 1, "orderId": 3, "account": "DU1", "orderRef": ""}
    figures = {"side": "BOT", "shares": 5, "price": 10, "avgPrice": 10, "cumQty": 5}
    return {**SHARE, **order, **figures, "execId": exec_id, "time": time, **more}


class Fills(unittest.TestCase):
    def test_one_counts_until_midnight_in_new_york_and_is_kept_for_a_week(self):
        ledger = OrderLedger(1, Contracts(), on_changed=lambda: None)
        ledger.add_fill(report("a.01.01", "20260301 23:30:00 UTC"))  # 18:30 in New York
        ledger.add_fill(report("b.01.01", "20260302 15:31:02 UTC"))
        steps = [
            # Hours after midnight in New York, what is of today, and what is kept.
            (11, ["b.01.01"], ["a.01.01", "b.01.01"]),
            (24, [], ["a.01.01", "b.01.01"]),
            (7 * 24, [], ["b.01.01"]),
        ]
        for hours, of_today, kept in steps:
            now = eastern_instant(date(2026, 3, 2), hours * 60)
            with self.subTest(hours=hours), mock.patch("time.time", lambda: now):
                ids = [one["execId"] for one in ledger.trades([], [])["executions"]]
                self.assertEqual(ids, of_today)
                self.assertEqual([one["execId"] for one in ledger.to_saved()["fills"]], kept)
                # The Gateway may list it again: it must not count as a new one.
                self.assertEqual(ledger.add_fill(report("a.01.01", "20260301 23:30:00 UTC")), 0)

    def test_only_what_nobody_knows_is_estimated(self):
        terms = {"orderType": "LMT", "tif": "GTC", "outsideRth": True, "orderRef": "", "clientId": 1}
        terms = {**SHARE, **terms, "totalQuantity": 5, "remaining": 5, "status": "Submitted"}
        prices = {"price": 10, "lmtPrice": 10, "auxPrice": None}
        entry, own_exit, sale = (
            {**terms, **prices, "permId": number, "orderId": number, "action": side, "parentId": parent}
            for number, side, parent in ((7, "BUY", 0), (8, "SELL", 7), (9, "SELL", 0))
        )
        bought, sold = report("a.01.01", permId=7), report("b.01.01", permId=9, side="SLD")
        client = mock.AsyncMock()
        client.open_orders.return_value = [own_exit]
        client.executions.return_value = []

        async def send_bars(*_):
            await asyncio.sleep(0.01)  # later than all else
            return [{"time": 1, "high": 10, "low": 10}]

        client.historical_bars = send_bars
        client.follow_daily_pnl.side_effect = lambda _, hear: hear("dailyPnL", {})

        async def estimate(orders, held, fills):
            reading = {"orders": orders, "held": {"1": [5, 10]}, "at": 0}
            file = mock.AsyncMock(load=lambda: {"reading": reading, "fills": fills})
            account = Account("DU1", 1, Contracts(), lambda: None, file)

            async def send_positions(_):
                account.on_message("portfolioValue", {**SHARE, "position": held, "averageCost": 10})
                account.on_message("accountDownloadEnd", {})

            client.follow_account = send_positions
            await account.follow(client)
            fills = await account.executions(client)
            return [(one["action"], one["quantity"]) for one in fills if "isEstimated" in one]

        orders = [entry, own_exit, sale]
        # Of this one, 3 had filled on a day whose fills aren't known any more.
        rest = {**sale, "remaining": 2}
        for name, case, estimates in (
            ("both have filled", (orders, 5, []), [("BUY", 5), ("SELL", 5)]),
            ("both fills are known", (orders, 5, [bought, sold]), []),
            ("the rest of one has filled", ([rest], 3, []), [("SELL", 2)]),
        ):
            self.assertEqual(asyncio.run(estimate(*case)), estimates, name)

    def test_an_order_that_ended_during_a_restart_keeps_its_id(self):
        order = {"orderType": "LMT", "lmtPrice": 10, "totalQuantity": 5, "action": "BUY"}
        order = {**SHARE, **order, "permId": 9, "tif": "DAY", "outsideRth": False, "orderRef": ""}
        ledger = OrderLedger(1, Contracts(), on_changed=lambda: None)
        ledger.restore({"reading": {"orders": [{**order, "clientId": 1, "orderId": 3}]}})
        # IB lists ended orders without their order ids.
        ended = {**order, "parentPermId": None, "filledQuantity": 0, "status": "Cancelled"}
        ended["auxPrice"] = None
        (listed,) = ledger.trades([], [ended])["completedOrders"]
        self.assertEqual((listed["orderId"], listed["filled"]), (3, 0))

    def test_the_last_correction_holds_with_all_known_figures(self):
        first, second = report("a.01.01"), report("a.01.02", price=11)
        booked = {"execId": "a.01.01", "commission": 1, "realizedPnL": 7}
        rebooked = {"execId": "a.01.02", "commission": 2, "realizedPnL": None}
        for fills in ([first, second], [second, first]):
            for figures in ([booked, rebooked], [rebooked, booked]):
                ledger = OrderLedger(1, Contracts(), on_changed=lambda: None)
                self.assertEqual([ledger.add_fill(one) for one in fills], [5, 0])
                for one in figures:
                    ledger.on_message("commission", one)
                names = ("execId", "price", "commission", "realizedPnL")
                (fill,) = ledger.executions()
                self.assertEqual([fill[name] for name in names], ["a.01.02", 11, 2, 7])
                self.assertFalse(ledger.lacks_commissions())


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
            "reported only once": (100, "report 150 150, wait, settle, fill -100 50, report 50 50"),
            "moved in and sold": (1, "report 31 31, fill -30 1, report 1 1, wait, settle, fill 1 2"),
            "moved in, and as many sold": (
                0,
                "report 7 7, fill 9 7, fill -7 7, report 9 2, wait, settle, fill 1 10",
            ),
            "moved out, and as many bought": (
                100,
                "report 70 70, fill -50 20, fill 30 50, report 50 50",
            ),
            "an early portfolio, there and back": (0, "report 9 9, report 0 0, fill 9 0, fill -9 0"),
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

    @mock.patch("time.time", lambda: eastern_instant(date(2026, 3, 2), 12 * 60))
    def test_a_correction_replaces_the_shares_of_its_fill(self):
        account = asyncio.run(open_account())
        account.on_message("execution", report("a.01.01", shares=30))
        held = {**SHARE, "position": 30, "marketPrice": 10, "marketValue": 300, "averageCost": 10}
        account.on_message("portfolioValue", {**held, "unrealizedPnL": 0, "realizedPnL": 0})
        account.on_message("accountDownloadEnd", {"account": "DU1"})
        account.portfolio.settle()
        for exec_id, shares, position, *time in [
            ("a.01.01", 30, 30),
            ("a.02.01", 50, 80),
            ("a.02.02", 40, 70),
            ("a.02.01", 50, 70),
            # Of the last trading day, which nobody has seen.
            ("a.03.02", 25, 70, "20260227 18:00:10 US/Eastern"),
        ]:
            account.on_message("execution", report(exec_id, *time, shares=shares))
            (held,) = account.portfolio.snapshot()["positions"]
            self.assertEqual((held["position"], held["marketValue"]), (position, 10 * position))


if __name__ == "__main__":
    unittest.main()
