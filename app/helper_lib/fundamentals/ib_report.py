"""IB's ReportSnapshot. Few accounts and Gateways still serve it, so the wait is short."""

from __future__ import annotations

import asyncio
import math
from typing import Any, Dict, Optional
from xml.etree import ElementTree

from ..ib import IbError, connect_with_free_id, stock

TIMEOUT_SECONDS = 3
NO_VALUE = -99999.99
RATINGS = ("strong_buy", "buy", "hold", "sell", "strong_sell")


def read_report(report: str) -> Dict[str, Any]:
    """The figures that the report holds; those that it lacks are left out."""
    try:
        root = ElementTree.fromstring(report)
    except ElementTree.ParseError:
        raise IbError("The report can't be read.") from None

    def figure(path: str) -> Optional[float]:
        try:
            value = float(root.findtext(path) or "")
        except ValueError:
            return None
        return value if math.isfinite(value) and value != NO_VALUE else None

    def ratio(name: str) -> Optional[float]:
        return figure(f"Ratios/Group/Ratio[@FieldName='{name}']")

    def forecast(name: str) -> Optional[float]:
        return figure(f"ForecastData/Ratio[@FieldName='{name}']/Value")

    price, dividend, cap_millions = ratio("NPRICE"), ratio("TTMDIVSHR"), ratio("MKTCAP")
    consensus = forecast("ConsRecom")
    is_rated = consensus is not None and 1 <= consensus <= 5
    figures = {
        "trailingPe": ratio("PEEXCLXOR"),
        "forwardPe": forecast("ProjPE"),
        "priceToBook": ratio("PRICE2BK"),
        "priceToSales": ratio("TTMPR2REV"),
        "dividendYieldPct": round(100 * dividend / price, 4) if dividend and price else None,
        "marketCap": round(cap_millions * 1e6) if cap_millions else None,
        "sharesOutstanding": figure("CoGeneralInfo/SharesOut") or None,
        "analystTargetMean": forecast("TargetPrice") or None,
        "recommendationMean": consensus if is_rated else None,
        "analystRating": RATINGS[math.ceil(consensus - 1.5)] if is_rated else None,
    }
    return {name: value for name, value in figures.items() if value is not None}


async def _request_report(symbol: str, host: str, port: int, client_id: int) -> str:
    client = await connect_with_free_id(host, port, client_id)
    try:
        return await client.fundamentals(stock(symbol), "ReportSnapshot")
    finally:
        await client.close()


def fetch_ib_figures(symbol: str, host: str, port: int, client_id: int) -> Dict[str, Any]:
    """Raises `IbError` on a rejection, a timeout, or a report without figures."""
    request = _request_report(symbol, host, port, client_id)
    try:
        figures = read_report(asyncio.run(asyncio.wait_for(request, TIMEOUT_SECONDS)))
    except asyncio.TimeoutError:
        raise IbError(f"No report within {TIMEOUT_SECONDS} seconds.") from None
    if not figures:
        raise IbError("The report holds no figures.")
    return figures
