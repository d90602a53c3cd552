"""Reads the trades of an activity report that was exported from Interactive Brokers as CSV."""

from __future__ import annotations

import csv
import re
from datetime import date
from typing import Counter, Dict, Iterable, Iterator, List, Optional, Tuple

from .eastern_time import eastern_instant
from .fills import DOLLARS, NOT_IN_DOLLARS, Fill, LeftOut, read_fills
from .instruments import trade_symbol

# Column names are matched in lower case and without punctuation, since exports differ in both.
_NEEDED = (
    *("symbol", "datetime", "quantity", "tradeprice", "ibcommission", "fifopnlrealized"),
    # Without it, fills that the API has reported too would count twice.
    "ibexecid",
)
_IN_EVERY_HEADER = {"clientaccountid", "currencyprimary", "symbol"}
# The first cell of the lines that begin or end a file, an account or a section.
_FRAME = re.compile("[BE]O[FAS]|MSG")
# IB computes it at night, and writes zeros until then.
_NOT_READY = (
    "Interactive Brokers hasn't computed the P&L of this activity report yet. Export it again in a"
    " few hours."
)
_NO_TIME = "no readable time"
# IB also offers formats such as MM/dd/yyyy and dd/MM/yyyy, which look the same on most days.
_OTHER_DATES = (
    "The dates of this activity report can't be read. Export it again with the date format"
    " yyyyMMdd."
)
_TIME = re.compile(r"(\d{4})\D?(\d\d)\D?(\d\d)(?:\D+(\d\d)\D?(\d\d)\D?(\d\d))?")

# The cells of a line by column; None for a malformed one.
Row = Optional[Dict[str, str]]


def read_report(lines: Iterable[str]) -> Tuple[List[Fill], Counter[str]]:
    """Returns the fills in dollars, and the number of skipped lines by reason. Raises `ValueError`
    when the report doesn't list trades, or not yet their P&L, or no date can be read.
    """
    fills, left_out = read_fills(_rows(lines), _read_trade)
    if not fills and _NO_TIME in left_out:
        raise ValueError(_OTHER_DATES)
    return fills, left_out


def _rows(lines: Iterable[str]) -> Iterator[Row]:
    columns: List[str] = []
    has_trades = False
    for line in lines:
        # Parsed line by line, so that an unclosed quote can't swallow the following lines.
        try:
            cells = next(csv.reader([line]), [])
        except csv.Error:
            cells = ["damaged"]
        if cells and cells[0] == "MSG" and "not ready" in line:
            raise ValueError(_NOT_READY)
        if not cells or _FRAME.fullmatch(cells[0]):
            continue
        names = [re.sub(r"\W", "", cell).lower() for cell in cells]
        if not _IN_EVERY_HEADER.isdisjoint(names):
            # A file may hold other sections too, and a header for each account.
            columns = names if "tradeprice" in names else []
            lacking = [name for name in _NEEDED if columns and name not in columns]
            if lacking:
                raise ValueError(f"The activity report lacks columns: {', '.join(lacking)}.")
            has_trades = has_trades or bool(columns)
        elif columns:
            row = {name: cell.strip() for name, cell in zip(columns, cells)}
            yield row if len(cells) == len(columns) else None
    if not has_trades:
        raise ValueError("The activity report has no list of trades.")


def _read_trade(row: Row) -> Fill:
    if row is None:
        raise LeftOut("damaged line")
    if row.get("levelofdetail", "EXECUTION").upper() != "EXECUTION":
        raise LeftOut("sum of other lines")
    fill_id = row.get("ibexecid") or row.get("tradeid") or row.get("transactionid")
    quantity = _number(row["quantity"])
    if not (fill_id and row["symbol"] and quantity and row["tradeprice"]):
        raise LeftOut("incomplete line")
    if {row.get("currencyprimary", ""), row.get("ibcommissioncurrency", "")} - {"", DOLLARS}:
        raise LeftOut(NOT_IN_DOLLARS)
    listing = row.get("listingexchange", "") if row.get("assetclass") == "STK" else ""
    return Fill(
        id=fill_id,
        order_id=row.get("iborderid", ""),
        symbol=trade_symbol(row["symbol"], listing),
        quantity=-quantity if row.get("buysell") == "SELL" and quantity > 0 else quantity,
        price=_number(row["tradeprice"]),
        commission=_number(row["ibcommission"]),
        realized=_number(row["fifopnlrealized"]),
        time=_milliseconds(row["datetime"]),
        multiplier=_number(row.get("multiplier", "")) or 1,
    )


def _number(text: str) -> float:
    try:
        return float(text.replace(",", "") or 0)
    except ValueError:
        raise LeftOut("damaged line") from None


def _milliseconds(text: str) -> int:
    """Times in reports are Eastern Time."""
    match = _TIME.match(text)
    try:
        year, month, day, hour, minute, second = (int(part or 0) for part in match.groups())
        day_start = date(year, month, day)
    except (AttributeError, ValueError):
        raise LeftOut(_NO_TIME) from None
    return (eastern_instant(day_start, hour * 60 + minute) + second) * 1000
