import asyncio
import os
import sys
import tempfile
import time
import unittest
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib import IbError  # noqa: E402
from helper_lib.ib.pacing import HistoryPacer, MessagePacer  # noqa: E402


class HistoryLimits(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.ledger = os.path.join(folder.name, "requests.sqlite")
        self.clock = 1_000_000.0

    def pacer(self):
        pacer = HistoryPacer(self.ledger, lambda: self.clock)
        self.addCleanup(pacer.close)
        return pacer

    def test_an_identical_request_waits_16_seconds_also_in_another_process(self):
        self.assertEqual(self.pacer().claim("AAPL"), 0)
        self.clock += 5
        self.assertEqual(self.pacer().claim("AAPL"), 11)
        self.assertEqual(self.pacer().claim("MSFT"), 0)
        self.clock += 11
        self.assertEqual(self.pacer().claim("AAPL"), 0)

    def test_60_go_in_10_minutes_and_a_long_wait_is_refused_at_once(self):
        pacer = self.pacer()
        for number in range(60):
            self.assertEqual(pacer.claim(f"{number}"), 0)
            self.clock += 1
        self.assertEqual(pacer.claim("late"), 541)
        with self.assertRaisesRegex(IbError, "may go in 541 seconds"):
            asyncio.run(pacer.take("late"))
        self.clock += 541
        self.assertEqual(pacer.claim("late"), 0)
        self.assertEqual(pacer.claim("later"), 1)

    def test_a_clock_that_is_set_back_blocks_nothing(self):
        pacer = self.pacer()
        pacer.claim("AAPL")
        self.clock -= 86_400
        self.assertEqual(pacer.claim("AAPL"), 0)


class MessageLimit(unittest.TestCase):
    def test_50_reach_the_gateway_in_a_second_even_when_it_reads_some_late(self):
        async def send():
            pacer, sent = MessagePacer(), []
            for _ in range(25):
                await pacer.take(3)
                sent += [time.monotonic()] * 3
            return sent

        sent = asyncio.run(send())
        for index, at in enumerate(sent):
            self.assertLessEqual(len([one for one in sent[index:] if one - at < 1.25]), 50)


if __name__ == "__main__":
    unittest.main()
