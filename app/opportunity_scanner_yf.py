"""Prints a scan, one symbol's row or the market overview as one JSON object.

python3 opportunity_scanner_yf.py --once --min-cap 10000000000 --limit 20 --summary-only
python3 opportunity_scanner_yf.py --detail-symbol AAPL
python3 opportunity_scanner_yf.py --market-overview

When Yahoo Finance fails, the object has `success` false and an `error`; the exit code stays 0.
"""

import argparse
import json
import time

from helper_lib.command_line import parse_arguments
from helper_lib.eastern_time import iso_time
from helper_lib.scanner.overview import market_overview
from helper_lib.scanner.scan import Filters, detail, scan
from helper_lib.trading_calendar import market_session
from helper_lib.yahoo_finance import YahooClient, YahooError


def read_options() -> argparse.Namespace:
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    mode = parser.add_mutually_exclusive_group(required=True)
    mode.add_argument("--once", action="store_true", help="run one scan")
    mode.add_argument("--detail-symbol", type=str.upper)
    mode.add_argument("--market-overview", action="store_true")
    for bound in ("--min-cap", "--min-price", "--max-price", "--min-volume-ratio"):
        parser.add_argument(bound, type=float, default=0)
    parser.add_argument("--limit", type=int, default=20)
    parser.add_argument("--candidate-limit", type=int, default=80)
    parser.add_argument("--deep-limit", type=int, default=30)
    sort_keys = ("opportunityScore", "volumeRatio", "changePercent")
    parser.add_argument("--sort-by", choices=sort_keys, default=sort_keys[0])
    parser.add_argument("--symbols", type=lambda value: value.upper().split(","), default=[])
    parser.add_argument("--summary-only", action="store_true", help="without news and VWAP")
    return parse_arguments(parser)


def run(options: argparse.Namespace) -> dict:
    yahoo = YahooClient()
    if options.detail_symbol:
        return detail(yahoo, options.detail_symbol)
    current = market_session(time.time())
    if options.market_overview:
        return {**market_overview(yahoo, current == "premarket"), "marketSession": current}
    filters = Filters(*(getattr(options, name) for name in Filters._fields))
    applied = {
        "minCap": filters.min_cap or None,
        "minPrice": filters.min_price or None,
        "maxPrice": filters.max_price or None,
        "minVolumeRatio": filters.min_volume_ratio,
        "sortBy": filters.sort_by,
        "limit": filters.limit,
        "candidateLimit": filters.candidate_limit,
        "deepLimit": filters.deep_limit,
        "includeExtended": not filters.summary_only,
        "symbols": filters.symbols,
    }
    return {**scan(yahoo, filters), "filters": applied, "marketSession": current}


def main() -> None:
    try:
        document = {"success": True, **run(read_options())}
    except YahooError as error:
        document = {"success": False, "error": str(error), "warnings": []}
    document.update(provider="yf", source="opportunity_scanner_yf", timestamp=iso_time(time.time()))
    print(json.dumps(document, allow_nan=False))


if __name__ == "__main__":
    main()
