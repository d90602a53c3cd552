import json
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

APP = Path(__file__).resolve().parents[2] / "app"
sys.path.insert(0, str(APP))

from helper_lib.activity_report import read_report  # noqa: E402


def execution(exec_id, **more):
    return {
        "execId": exec_id,
        "orderId": 7,
        "symbol": "AAPL",
        "action": "SELL",
        "quantity": 100,
        "price": 12.5,
        "execTime": "2026-03-02T15:31:02Z",
        "commission": 1.25,
        "realizedPnL": 40,
        **more,
    }


class TradeStoreTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = Path(folder.name)
        self.root = self.folder / "data" / "trades"

    def start(self, *arguments):
        return subprocess.Popen(
            [sys.executable, "-u", APP / "trade_data_store.py", "--root", self.root, *arguments],
            stdin=subprocess.PIPE,
            stdout=subprocess.PIPE,
        )

    def run_command(self, *arguments, executions=()):
        process = self.start(*arguments)
        output, _ = process.communicate(json.dumps({"executions": executions}).encode())
        answer = json.loads(output.splitlines()[-1])
        self.assertEqual(answer["success"], process.returncode == 0)
        return answer

    def upsert(self, *executions):
        return self.run_command("upsert-ib-json", "--input", "-", executions=executions)

    def trades(self, *filters, source="ib"):
        return self.run_command("--source", source, "query-trades", *filters)["trades"]

    @unittest.skipIf(sys.platform == "win32", "Windows has no such permissions")
    def test_only_the_user_may_read_the_file(self):
        self.upsert(execution("a.01"))
        file = self.root / "trades.sqlite"
        self.assertEqual(file.stat().st_mode & 0o777, 0o600)
        file.chmod(0o644)
        self.assertEqual(len(self.trades()), 1)
        self.assertEqual(file.stat().st_mode & 0o777, 0o600)

    def test_a_trade_as_the_server_reads_it(self):
        self.assertEqual(self.run_command("--source", "ib", "summary-meta")["empty"], True)
        answer = self.upsert(execution("0001f4e8.65e1.01.01"), execution("x", execTime="soon"))
        actual = {key: answer[key] for key in ("incoming", "accepted", "leftOut", "total")}
        expected = {"incoming": 2, "accepted": 1, "leftOut": {"not readable": 1}, "total": 1}
        self.assertEqual(actual, expected)
        expected = {
            "tradeId": "0001f4e8.65e1.01.01",
            "ibOrderId": "7",
            "symbol": "AAPL",
            "side": "SELL",
            "tradeDate": "2026-03-02",
            "quantity": -100,
            "absQuantity": 100,
            "price": 12.5,
            "commission": -1.25,
            "realizedPnl": 40,
            "dateTime": "2026-03-02 10:31:02",
            "isoTime": "2026-03-02T15:31:02.000Z",
            "timestamp": 1772465462000,
        }
        self.assertEqual(self.trades(), [expected])
        summary = self.run_command("--source", "ib", "summary-meta")
        self.assertEqual((summary["empty"], summary["count"]), (False, 1))
        self.assertEqual(summary["updatedAt"], answer["updatedAt"])

    def test_other_instruments_have_a_symbol_of_their_own_and_only_dollars_count(self):
        london = {"name": "IBTA", "securityType": "STK", "exchange": "LSEETF", "currency": "USD"}
        future = {"name": "ESH7", "securityType": "FUT", "exchange": "CME", "currency": "USD"}
        cases = [
            ({**london, "multiplier": 1}, "IBTA (LSEETF)"),
            ({**future, "multiplier": 50}, "ESH7"),
            ({**london, "currency": "CAD", "multiplier": 1}, None),
        ]
        fills = [
            execution(f"{number}.01", symbol=f"X={number}", instrument=instrument)
            for number, (instrument, _) in enumerate(cases)
        ]
        self.assertEqual(self.upsert(*fills)["leftOut"], {"not in dollars": 1})
        self.assertEqual([one["symbol"] for one in self.trades()], ["IBTA (LSEETF)", "ESH7"])

    def test_one_fill_told_many_times(self):
        first, second, third = (f"0001f4e8.65e1.01.0{number}" for number in (1, 2, 3))
        cases = [
            # What comes in, then the price and the commission that are known afterwards.
            (execution(first, commission=None), 12.5, 0),
            (execution(first), 12.5, -1.25),
            (execution(first, commission=None), 12.5, -1.25),
            (execution(third, price=12.4), 12.4, -1.25),
            (execution(second, price=12.6), 12.4, -1.25),
        ]
        for one, price, commission in cases:
            self.upsert(one)
            known = [(trade["price"], trade["commission"]) for trade in self.trades()]
            self.assertEqual(known, [(price, commission)])

    def test_a_fill_without_its_commission_is_asked_for_again(self):
        complete, early = execution("a.01"), execution("b.01", commission=None)
        self.assertEqual(self.upsert(complete, early)["updatedAt"], "2026-03-02T15:31:02.000Z")
        self.assertGreater(self.upsert(complete)["updatedAt"], "2026-03-02T15:31:02.000Z")

    def test_runs_overlap(self):
        shared = execution("a.1.01")
        runs = [self.start("upsert-ib-json", "--input", "-") for _ in range(6)]
        for number, run in enumerate(runs):
            own = [execution(f"b{number}.{one}.01") for one in range(500)]
            run.stdin.write(json.dumps({"executions": [shared, *own]}).encode())
            run.stdin.close()
        for run in runs:
            answer = json.loads(run.stdout.read())
            run.stdout.close()
            self.assertEqual((run.wait(), answer["accepted"]), (0, 501))
        self.assertEqual(len(self.trades()), 3001)

    def test_a_demo_account_that_begins_anew_keeps_its_past(self):
        command = ("--source", "simulation", "upsert-simulation-json", "--input", "-")
        for epoch in ("SIM-1", "SIM-2", "SIM-2"):
            fill = execution("SIM-FILL-2", orderId="SIM-1001", epochId=epoch)
            self.run_command(*command, executions=[fill])
        trades = self.trades(source="simulation")
        self.assertEqual(len({trade["tradeId"] for trade in trades}), 2)
        self.assertEqual(len({trade["ibOrderId"] for trade in trades}), 2)
        self.assertEqual(self.trades(), [])

    def test_filters_go_by_the_markets_day(self):
        late = execution("late.01", execTime="2026-04-01T03:59:59.250Z", symbol="ALL")
        next_day = execution("next.01", execTime="2026-04-01T04:00:00Z")
        self.upsert(next_day, late)
        cases = [
            ((), ["late.01", "next.01"]),
            (("--date", "ALL"), ["late.01", "next.01"]),
            (("--date", "2026-03-31"), ["late.01"]),
            (("--month", "2026-04"), ["next.01"]),
            (("--symbol", "all"), ["late.01"]),  # Allstate
            (("--month", "2026-04", "--symbol", "all"), []),
            (("--month", "2026-04", "--date", "2026-03-31"), []),
            (("--date", "newest"), ["next.01"]),
            (("--month", "NEWEST"), ["next.01"]),
            (("--date", "2026-13-31"), []),
        ]
        for filters, expected in cases:
            found = [trade["tradeId"] for trade in self.trades(*filters)]
            self.assertEqual(found, expected, filters)
        self.assertEqual(self.run_command("query-trades")["days"], ["2026-04-01", "2026-03-31"])

    def test_many_trades_come_in_lines(self):
        self.upsert(*(execution(f"{number}.01") for number in range(1001)))
        output, _ = self.start("query-trades", "--lines").communicate()
        *parts, answer = (json.loads(line) for line in output.splitlines())
        self.assertEqual([len(part) for part in parts], [1000, 1])
        self.assertEqual((answer["count"], "trades" in answer), (1001, False))

    def test_a_report_fills_the_store_only_until_its_last_trade(self):
        report = self.folder / "report.csv"
        report.write_text(f"\ufeff{HEADER}\n{line()}\n{line(exec_id='b.01')}\n", encoding="utf-8")
        for _ in range(2):
            answer = self.run_command("import-flex-csv", "--csv", report)
            self.assertEqual((answer["accepted"], answer["total"]), (2, 2))
            self.assertEqual(answer["updatedAt"], "2026-03-02T14:31:05.000Z")
        # The broker's API returns one of them again.
        self.assertEqual(self.upsert(execution("b.01"))["total"], 2)

    def test_a_report_replaces_the_estimates_of_its_time(self):
        report = self.folder / "report.csv"
        report.write_text(f"{HEADER}\n{line(time='20260302;170000')}\n")
        early = execution("estimate-7.01", execTime="2026-03-02T21:30:00Z")
        late = execution("estimate-8.01", execTime="2026-03-03T21:30:00Z")
        upsert = ("--account", "U1", "upsert-ib-json")
        self.run_command(*upsert, executions=[early, late])
        self.assertEqual([one.get("isEstimated") for one in self.trades()], [True, True])
        self.run_command("import-flex-csv", "--csv", report)
        self.run_command(*upsert, executions=[early])
        self.assertEqual([one.get("isEstimated") for one in self.trades()], [None, True])

    def test_what_cannot_be_read_is_an_error(self):
        answer = self.run_command("import-flex-csv", "--csv", "missing.csv")
        self.assertIn("missing.csv", answer["error"])
        (self.root / "trades.sqlite").write_text("no database, but long enough to be looked at" * 9)
        self.assertIn("not a database", self.run_command("query-trades")["error"])


HEADER = (
    "ClientAccountID,CurrencyPrimary,ListingExchange,Symbol,DateTime,Quantity,TradePrice,IBCommission,"
    "IBCommissionCurrency,FifoPnlRealized,Buy/Sell,IBOrderID,IBExecID,LevelOfDetail,AssetClass,"
    "Multiplier"
)


def line(
    currency="USD",
    listing="NASDAQ",
    symbol="AAPL",
    time="20260302;093105",
    quantity="-1,000",
    price="20.5",
    commission="-2",
    paid_in=None,
    realized="100",
    exec_id="a.01",
    level="EXECUTION",
    asset="STK",
    multiplier="1",
):
    cells = ["U1", currency, listing, symbol, time, quantity, price, commission, paid_in or currency]
    more = [asset, multiplier]
    return ",".join(f'"{cell}"' for cell in [*cells, realized, "SELL", "31", exec_id, level, *more])


UNFINISHED = '"MSG","Realized P/L is not ready and has been disabled for this statement."'


class ActivityReportTest(unittest.TestCase):
    def test_only_dollars_count_and_each_instrument_has_its_own_symbol(self):
        option = {"symbol": "AAPL  270115C00300000", "listing": "CBOE", "asset": "OPT"}
        cases = [
            ({}, ("AAPL", 1)),
            ({"symbol": "BRK B", "listing": "NYSE"}, ("BRK.B", 1)),
            ({"symbol": "IBTA", "listing": "LSEETF"}, ("IBTA (LSEETF)", 1)),
            ({**option, "multiplier": "100"}, ("AAPL 270115C00300000", 100)),
            ({"currency": "CAD", "listing": "NEOE"}, None),
            ({"paid_in": "EUR"}, None),
        ]
        for terms, expected in cases:
            fills, left_out = read_report([HEADER, line(**terms)])
            actual = [(fill.symbol, fill.multiplier) for fill in fills]
            self.assertEqual(actual, [expected] if expected else [], terms)
            self.assertEqual(left_out, {} if expected else {"not in dollars": 1}, terms)

    def test_other_lines_are_counted_and_harm_no_trade(self):
        fills, left_out = read_report(
            [
                '"BOF","U1","Trades"',
                HEADER,
                line(),
                line()[:60],
                '"U1","USD","1","never closed',
                line(time="2026-03-02, 16:20:00", symbol="BRK B", exec_id="b.01"),
                line(time="yesterday"),
                line(price="n/a"),
                line(exec_id=""),
                line(level="ORDER"),
                HEADER,
                line(quantity="5", exec_id="c.01"),
                '"ClientAccountID","CurrencyPrimary","Amount"',
                '"U1","USD","12"',
                '"EOF","U1"',
            ]
        )
        actual = [(fill.id, fill.symbol, fill.quantity) for fill in fills]
        expected = [("a.01", "AAPL", -1000), ("b.01", "BRK.B", -1000), ("c.01", "AAPL", -5)]
        self.assertEqual(actual, expected)
        self.assertEqual(
            left_out,
            {
                "damaged line": 3,
                "no readable time": 1,
                "incomplete line": 1,
                "sum of other lines": 1,
            },
        )

    def test_another_file_is_refused(self):
        for lines, reason in (
            (["Date,Amount", "2026-03-02,5"], "no list of trades"),
            ([HEADER.replace("FifoPnlRealized", "Notes")], "fifopnlrealized"),
            ([HEADER.replace("IBExecID", "TradeID"), line()], "ibexecid"),
            ([HEADER, line(time="03/02/2026;101500")], "date format yyyyMMdd"),
            (['"BOF","U1"', UNFINISHED, HEADER, line(realized="0")], "Export it again"),
        ):
            with self.assertRaisesRegex(ValueError, reason):
                read_report(lines)


if __name__ == "__main__":
    unittest.main()
