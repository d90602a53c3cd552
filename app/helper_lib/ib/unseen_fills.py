"""Estimates the fills that nobody saw: the Gateway lists only those since midnight.

If shares have gone without a fill, and with them orders for as many, then these have filled: at about their
prices, when the market reached them.
"""

from __future__ import annotations

import asyncio
import time
from datetime import datetime, timezone
from itertools import combinations
from typing import AsyncIterator, Dict, List, Tuple

from ..eastern_time import DAY_SECONDS
from ..fills import ESTIMATE
from ..trading_calendar import market_session
from .client import IbClient
from .errors import IbError
from .ledger import OrderLedger
from .messages import Record
from .portfolio import Portfolio

BAR_SECONDS = 300
MAX_DAYS = 30
# More of them would add up to any number.
MAX_ORDERS = 3
# A strategy must hear of its entry with the first reading, or it enters again. Bars can take a minute.
ENTRY_SECONDS = 1.5
_NOTHING_HELD = (0.0, 0.0)

# When the market was at the price of an order.
Reached = Tuple[float, Record]


def describe_reading(listed: List[Record], portfolio: Portfolio, ledger: OrderLedger) -> Record:
    """Returns what the account is compared with after the next connection."""
    orders = [
        {
            **one,
            "price": one["lmtPrice" if one["orderType"] == "LMT" else "auxPrice"],
            "remaining": ledger.open_order(one)["remaining"],
        }
        for one in listed
        if one["secType"] == "STK" and one["orderType"] in ("LMT", "STP", "STP LMT")
    ]
    return {
        "orders": [one for one in orders if one["remaining"]],
        "held": portfolio.held_shares(),
        # The start of its bar. It is saved whenever it changes.
        "at": time.time() // BAR_SECONDS * BAR_SECONDS,
    }


def note_fill(reading: Record, fill: Record, shares: float) -> None:
    """Adds the shares of a fill that is known to what must be held since the reading."""
    held = reading["held"].setdefault(str(fill["conId"]), list(_NOTHING_HELD))
    held[0] += shares


async def estimate_unseen_fills(
    client: IbClient, reading: Record, listed: List[Record], held: Dict[str, List[float]]
) -> AsyncIterator[Tuple[Record, float]]:
    """Yields the fills since an earlier reading that are in no list, each with its realized P&L, as soon as
    its contract's prices are there. The open orders and the positions are those of one moment.
    """
    gone, entered = _find_gone(reading, listed)

    async def estimate(contract: str) -> List[Tuple[Record, float]]:
        before, cost = reading["held"].get(contract, _NOTHING_HELD)
        now, cost_now = held.get(contract, _NOTHING_HELD)
        unseen = now - before
        # A split changes what each share has cost, but not the sum. A part of a share is paid out.
        is_split = cost_now != cost and abs(now * cost_now - before * cost) < cost_now
        orders = [one for one in gone if str(one["conId"]) == contract]
        sure = [one for one in orders if one in entered]
        if (abs(unseen) < 1 or is_split) and not sure:
            return []
        reached = await _when_reached(client, orders, sure, reading["at"])
        found = []
        for reached_at, order in _find_filled(reached, sure, unseen):
            shares = _signed(order)
            is_exit = before * shares < 0
            realized = (cost - order["price"]) * shares if is_exit else 0.0
            found.append((_fill(order, reached_at), realized))
        return found

    # At once, or those of the last contract would come too late.
    estimates = [estimate(contract) for contract in {str(one["conId"]) for one in gone}]
    for coming in asyncio.as_completed(estimates):
        for one in await coming:
            yield one


def _find_gone(reading: Record, listed: List[Record]) -> Tuple[List[Record], List[Record]]:
    """Returns the orders that may have filled, and the entries among them that surely have."""
    still_open = {one["permId"]: one["totalQuantity"] for one in listed}
    orders = [one for one in reading["orders"] if one["remaining"] > 0]
    entries = {_bracket(one): one["totalQuantity"] for one in orders if not one["parentId"]}
    exits = [one for one in orders if one["parentId"] and _bracket(one) in entries]
    # They end with their entry. If they still wait for all its shares, it has filled.
    entered = {
        _bracket(one) for one in exits if still_open.get(one["permId"]) == entries[_bracket(one)]
    }
    # An exit that fills after its entry leaves the account as it was.
    gone = [one for one in orders if one["permId"] not in still_open and one not in exits]
    return gone, [one for one in gone if _bracket(one) in entered]


def _bracket(order: Record) -> Tuple[int, int]:
    """The order id of its entry, which is unique only for the client that has placed it."""
    return order["clientId"], order["parentId"] or order["orderId"]


def _signed(order: Record) -> float:
    return order["remaining"] if order["action"] == "BUY" else -order["remaining"]


def _find_filled(
    reached: List[Reached], sure: List[Record], unseen: float
) -> Tuple[Reached, ...]:
    """Returns those that are sure, and the fewest others with which they trade so many shares, those
    first that were reached first. A part of a share may have come or gone without an order.
    """
    known = tuple(one for one in reached if one[1] in sure)
    others = [one for one in reached if one not in known]
    for count in range(MAX_ORDERS + 1):
        for some in combinations(others, count):
            orders = [order for _, order in known + some]
            # One exit of a bracket ends the other.
            legs = {(one["parentId"] or one["permId"], one["action"]) for one in orders}
            if len(legs) == len(orders) and abs(sum(map(_signed, orders)) - unseen) < 1:
                return known + some
    return known


async def _when_reached(
    client: IbClient, orders: List[Record], sure: List[Record], since: float
) -> List[Reached]:
    """Returns when the market was first at the price of each order, the first one first."""
    contract = {name: orders[0][name] for name in ("conId", "symbol", "secType", "currency")}
    days = min(int((time.time() - since) / DAY_SECONDS) + 2, MAX_DAYS)
    request = client.historical_bars({**contract, "exchange": "SMART"}, f"{days} D", "5 mins")
    try:
        bars = await asyncio.wait_for(request, ENTRY_SECONDS if sure else None)
    except (IbError, asyncio.TimeoutError):
        # Without market data, only a single order is beyond doubt beside those.
        return [(since, one) for one in orders if one in sure or len(orders) == 1]
    # The bar of the reading itself may be older than the orders, so it comes last.
    later = [bar for bar in bars if bar["time"] > since]
    own = [bar for bar in bars if bar["time"] == since]
    first: Dict[int, Reached] = {}
    for bar in later + own:
        for one in orders:
            if _is_reached(one, bar):
                first.setdefault(one["permId"], (bar["time"], one))
    for one in sure:  # whatever trades the bars lack
        first.setdefault(one["permId"], (since, one))
    return list(first.values())


def _is_reached(order: Record, bar: Record) -> bool:
    # A limit waits for a better price, a stop for a worse one.
    waits_for_rise = (order["action"] == "SELL") == (order["orderType"] == "LMT")
    is_there = bar["high"] >= order["price"] if waits_for_rise else bar["low"] <= order["price"]
    return is_there and (order["outsideRth"] or market_session(bar["time"]) == "regular")


def _fill(order: Record, reached_at: float) -> Record:
    # The end of its bar: an exit may have filled in the same five minutes as its entry.
    moment = datetime.fromtimestamp(min(reached_at + BAR_SECONDS, time.time()), timezone.utc)
    return {
        **order,
        "execId": f"{ESTIMATE}{order['permId']}.01",
        "side": "BOT" if order["action"] == "BUY" else "SLD",
        "shares": order["remaining"],
        "avgPrice": order["price"],
        "cumQty": order["totalQuantity"],
        "time": f"{moment:%Y%m%d-%H:%M:%S}",
    }
