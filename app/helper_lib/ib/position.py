"""The size of one position, from the portfolio's messages and the fills."""

from __future__ import annotations

import time
from itertools import accumulate
from typing import Callable, List

# The portfolio's messages lag behind the fills, by no more than this.
MAX_LAG_SECONDS = 10.0


class PositionSize:
    """A fill and the portfolio's message that includes it arrive in any order, seconds apart.

    The portfolio's size must be explained by the fills, in their order. Those that come after it
    are added. While it can't be explained, it includes unreported trades or shares that came without
    one, and holds. A later fill may be among them or not: the smaller position counts, since nothing
    beyond it may be sold.
    """

    def __init__(self, reported: float, clock: Callable[[], float] = time.monotonic) -> None:
        self._clock = clock
        self._reported = self._explained = _rounded(reported)
        self._is_explained = True
        # Those that aren't part of the explained size.
        self._fills: List[float] = []
        # The shares of those since the portfolio's last change.
        self._later = 0.0
        self._changed_at = self._reported_at = clock()

    @property
    def shares(self) -> float:
        if not self._is_explained:
            return min(self._reported, _rounded(self._reported + self._later), key=abs)
        return _rounded(self._explained + sum(self._fills))

    def report(self, shares: float) -> None:
        """Takes the portfolio's message."""
        self._reported_at = self._clock()
        if _rounded(shares) != self._reported:
            was_explained = self._is_explained
            self._reported, self._later = _rounded(shares), 0.0
            self._changed_at = self._reported_at
            self._explain()
            if self._is_explained and not was_explained:
                # Perhaps by chance, beside shares that have come or gone without a fill.
                self._later, self._is_explained = sum(self._fills), not self._fills

    def fill(self, shares: float) -> None:
        """Takes a fill that wasn't known yet; negative for a sale."""
        self._fills.append(shares)
        self._later += shares
        self._changed_at = self._clock()
        if not self._is_explained:
            self._explain()

    def settle(self) -> None:
        """Call it when all fills are known: a portfolio message long after them is right, and so is
        one that they haven't explained for long, as when a dividend is paid in shares.
        """
        known_until = self._reported_at if self._is_explained else self._clock()
        if known_until - self._changed_at > MAX_LAG_SECONDS:
            self._rebase([])

    def _explain(self) -> None:
        sums = [_rounded(one) for one in accumulate(self._fills, initial=self._explained)]
        # A size that is back where it was has changed by fills, too, perhaps by later ones.
        self._is_explained = self._reported in sums[1:]
        if self._is_explained:
            self._rebase(self._fills[sums.index(self._reported, 1) :])

    def _rebase(self, later_fills: List[float]) -> None:
        self._explained, self._fills, self._is_explained = self._reported, later_fills, True


def _rounded(shares: float) -> float:
    """Shares can be held in fractions, which don't add up exactly."""
    return round(shares, 6)
