"""Prints a symbol's valuation ratios and analyst opinions as one JSON object.

python3 ib_fundamentals.py --symbol AAPL --host 127.0.0.1 --port 7497 --client-id 931

IB's figures take precedence; Yahoo Finance fills in the rest. A symbol without
fundamentals has `success` false and exit code 0. When neither source replies the exit code is 1,
so that the server falls back on its stored copy.
"""

import argparse
import json
import sys
import time
from concurrent.futures import ThreadPoolExecutor
from typing import List, Tuple

from helper_lib.command_line import parse_arguments
from helper_lib.eastern_time import iso_time
from helper_lib.fundamentals import RATING_SCALE
from helper_lib.fundamentals.ib_report import fetch_ib_figures
from helper_lib.fundamentals.yahoo_summary import MODULES, read_summary
from helper_lib.ib import IbError
from helper_lib.yahoo_finance import (
    NotFound,
    YahooClient,
    YahooError,
    fetch_peg_ratio,
    fetch_summary,
)

# The page knows this note as routine, and shows any other as a warning.
YAHOO_ONLY_NOTE = "IB fundamentals were unavailable; valuation fields loaded from yfinance."


def fetch_yahoo_figures(symbol: str) -> Tuple[dict, List[str]]:
    """The figures, and notes on what is missing from them."""
    yahoo = YahooClient()
    figures = read_summary(fetch_summary(yahoo, symbol, MODULES))
    try:
        figures["pegRatio"] = fetch_peg_ratio(yahoo, symbol)
    except YahooError as error:
        return figures, [f"PEG ratio unavailable: {error}"]
    return figures, []


def fetch_record(options: argparse.Namespace) -> Tuple[dict, int]:
    """The record and the exit code."""
    symbol = options.symbol
    with ThreadPoolExecutor(1) as pool:
        from_yahoo = pool.submit(fetch_yahoo_figures, symbol)
        try:
            ib_figures = fetch_ib_figures(symbol, options.host, options.port, options.client_id)
        except IbError as error:
            ib_figures, ib_error = {}, error
            print(f"IB: {error}", file=sys.stderr)
    try:
        figures, notes = from_yahoo.result()
    except YahooError as error:
        if not ib_figures and isinstance(error, NotFound):
            return {"success": False, "error": f"No fundamentals found for {symbol}."}, 0
        if not ib_figures:
            return {"success": False, "error": f"{error} IB: {ib_error}"}, 1
        figures, notes = read_summary({}), [f"Analyst details unavailable: {error}"]
    figures.update(ib_figures)
    return {
        "success": True,
        "source": "ib" if ib_figures else "yfinance",
        **figures,
        "analystRatingScale": RATING_SCALE if figures["recommendationMean"] else None,
        "notes": notes if ib_figures else [YAHOO_ONLY_NOTE, *notes],
    }, 0


def main() -> int:
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("--symbol", required=True, type=str.upper)
    parser.add_argument("--host", default="127.0.0.1")
    parser.add_argument("--port", type=int, default=7497)
    parser.add_argument("--client-id", type=int, default=931)
    options = parse_arguments(parser)
    record, exit_code = fetch_record(options)
    record.update(symbol=options.symbol, fetchedAt=iso_time(time.time()))
    print(json.dumps(record, allow_nan=False))
    return exit_code


if __name__ == "__main__":
    sys.exit(main())
