"""Yahoo Finance's quote, screener, summary and search services.

    yahoo = YahooClient()
    quotes = fetch_quotes(yahoo, ["AAPL", "BRK.B"])

Every failure is a `YahooError`. One client serves one run of a script.
"""

from .client import NotFound, RateLimited, YahooClient, YahooError, run_parallel
from .endpoints import (
    fetch_bars,
    fetch_closes,
    fetch_largest_stocks,
    fetch_peg_ratio,
    fetch_quotes,
    fetch_screener,
    fetch_summary,
    search,
)
from .values import Record, dig, number, positive, records, rounded, text
