"""What a strategy prints, and the `debug` values of its decisions, as a backtest shows them."""

from __future__ import annotations

import io
from collections import deque
from typing import Deque, List, Tuple

from ..eastern_time import eastern_clock
from .schedule import bar_instant

# As many as the activity log of a live strategy has.
MAX_LINES = 100
MAX_LINE_CHARS = 400


class Output(io.TextIOBase):
    """Keeps the newest lines, in the place of `sys.stdout`."""

    def __init__(self, first_date: str) -> None:
        # Of the bar that the strategy decides on.
        self.bar_date = first_date
        self._lines: Deque[Tuple[str, str]] = deque(maxlen=MAX_LINES)
        self._unended = ""

    def write(self, text: str) -> int:
        *ended, rest = text.split("\n")
        for part in ended:
            self._add(self._unended + part)
            self._unended = ""
        self._unended = (self._unended + rest)[:MAX_LINE_CHARS]
        return len(text)

    def add_debug(self, debug: object) -> None:
        if debug and isinstance(debug, dict):
            self._add(" ".join(f"{key}={value}" for key, value in debug.items()))

    def _add(self, line: str) -> None:
        self._lines.append((self.bar_date, line[:MAX_LINE_CHARS]))

    def lines(self) -> List[str]:
        if self._unended:
            self.write("\n")
        return [
            f"{eastern_clock(bar_instant(date)):%Y-%m-%d %H:%M}  {line}"
            for date, line in self._lines
        ]
