"""Volume so far today against the volume usual by that time, which a whole day's average isn't."""

from __future__ import annotations

from ..eastern_time import eastern_date
from ..trading_calendar import is_trading_day, session

# The share of a US stock's volume traded by the end of each thirteenth of the session: much after
# the open, little at noon, and most in the closing auction. A typical large stock's, rounded.
SHARES = (0, 0.14, 0.23, 0.30, 0.36, 0.42, 0.47, 0.52, 0.57, 0.62, 0.68, 0.75, 0.84, 1)

# In the first minutes a single block trade would count as a multiple of the usual volume.
MIN_SHARE = 0.05


def usual_share(priced_at: float) -> float:
    """The share of a day's volume that is usually traded by then; 1 outside regular hours."""
    day = eastern_date(priced_at)
    opens, closes = session(day, extended=False, around_the_clock=False)
    if not is_trading_day(day) or not opens <= priced_at < closes:
        return 1
    step, part = divmod((priced_at - opens) / (closes - opens) * (len(SHARES) - 1), 1)
    before, after = SHARES[int(step)], SHARES[int(step) + 1]
    return max(before + part * (after - before), MIN_SHARE)
