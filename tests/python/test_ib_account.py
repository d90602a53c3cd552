import sys
import unittest
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib.account import AccountView  # noqa: E402


class Figures(unittest.TestCase):
    def test_the_sum_of_all_currencies_counts_and_stays_up_to_date(self):
        view = AccountView("DU1", on_positions_changed=lambda: None)
        told = [
            ("NetLiquidation", "1000", "EUR", "DU1"),
            ("UnrealizedPnL", "7", "USD", "DU1"),
            ("UnrealizedPnL", "12", "BASE", "DU1"),
            ("UnrealizedPnL", "5", "EUR", "DU1"),
            ("NetLiquidation", "1", "EUR", "DU2"),
            ("UnrealizedPnL", "20", "BASE", "DU1"),
        ]
        for values in told:
            names = ("key", "value", "currency", "account")
            view.hear("accountValue", dict(zip(names, values)))
        figures = view.snapshot()
        self.assertEqual(
            [figures[name] for name in ("netLiquidation", "baseCurrency", "unrealizedPnL")],
            [1000, "EUR", 20],
        )


if __name__ == "__main__":
    unittest.main()
