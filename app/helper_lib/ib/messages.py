"""The Gateway's messages: the id, name and ordered fields of each.

In a layout, each word is a field's name and type: plain for text, `:n` a number, `:i` an integer,
`:f` a boolean, `:p` a message for people; `_` is skipped, and `_3` three fields. Unset numbers decode
as None.
"""

from __future__ import annotations

from typing import Any, Callable, Dict, Iterator, List, Tuple

from .wire import read_number, read_prose, read_whole

Record = Dict[str, Any]
Step = Callable[[Iterator[str], Record], None]

_KINDS: Dict[str, Callable[[str], object]] = {
    "": str,
    "n": read_number,
    "i": read_whole,
    "f": lambda text: text not in ("", "0", "false"),
    "p": read_prose,
}


def columns(layout: str) -> Step:
    words = [word.partition(":") for word in layout.split()]

    def read(fields: Iterator[str], record: Record) -> None:
        for name, _, kind in words:
            if name[0] != "_":
                record[name] = _KINDS[kind](next(fields))
                continue
            for _ in range(int(name[1:] or 1)):
                next(fields)

    return read


def given(name: str, layout: str) -> Step:
    """Fields that are present only when the preceding field is set."""
    inner = columns(layout)
    return lambda fields, record: inner(fields, record) if record[name] else None


def each(name: str, layout: str) -> Step:
    """A count, then that many rows."""
    inner = columns(layout)

    def read(fields: Iterator[str], record: Record) -> None:
        rows: List[Record] = []
        for _ in range(read_whole(next(fields)) or 0):
            row: Record = {}
            inner(fields, row)
            rows.append(row)
        record[name] = rows

    return read


# The number of fields after a condition's type and conjunction, by type.
_CONDITION_WIDTHS = {1: 5, 3: 2, 4: 2, 5: 3, 6: 4, 7: 4}


def _conditions(fields: Iterator[str], record: Record) -> None:
    count = read_whole(next(fields)) or 0
    for _ in range(count):
        width = _CONDITION_WIDTHS[int(next(fields))]
        for _ in range(1 + width):
            next(fields)
    if count:
        next(fields)  # also outside regular hours
        next(fields)  # cancels the order instead of activating it
    record["conditions"] = count


def _pegged_to_benchmark(fields: Iterator[str], record: Record) -> None:
    if record["orderType"].upper() in ("PEG BENCH", "PEGBENCH"):
        columns("_5")(fields, record)


def _algorithm(fields: Iterator[str], record: Record) -> None:
    record["algoStrategy"] = next(fields)
    if record["algoStrategy"]:
        each("algoParams", "_2")(fields, record)


_INSTRUMENT = "conId:i symbol secType _3 multiplier"
_LISTED = f"{_INSTRUMENT} exchange currency localSymbol _"
_TERMS = (
    "action totalQuantity:n orderType lmtPrice:n auxPrice:n tif ocaGroup account openClose _ orderRef"
)
_LEGS: Tuple[Step, ...] = (
    columns("_"),
    each("comboLegs", "_8"),
    each("orderComboLegs", "_"),
    each("smartComboRoutingParams", "_2"),
    columns("_2 scalePriceIncrement:n"),
    given("scalePriceIncrement", "_7"),
    columns("hedgeType"),
    given("hedgeType", "_"),
)
_HEDGED: Tuple[Step, ...] = (
    columns("hasDeltaNeutralContract:f"),
    given("hasDeltaNeutralContract", "_3"),
    _algorithm,
)

# The fields after the last one that we read are left out.
MESSAGES: Dict[int, Tuple[str, Tuple[Step, ...]]] = {
    1: ("tickPrice", (columns("_ reqId:i tickType:i price:n size:n"),)),
    2: ("tickSize", (columns("_ reqId:i tickType:i size:n"),)),
    3: (
        "orderStatus",
        (columns("orderId:i status filled:n _ avgFillPrice:n permId:i _2 clientId:i whyHeld"),),
    ),
    4: ("error", (columns("_ reqId:i code:i message:p"),)),
    5: (
        "openOrder",
        (
            columns(
                f"orderId:i {_LISTED} {_TERMS} clientId:i permId:i outsideRth:f hidden:f"
                " discretionaryAmt:n goodAfterTime _ faGroup _2 modelCode goodTillDate _12"
                " displaySize:i blockOrder:f sweepToFill:f allOrNone:f minQty:i ocaType:i _3"
                " parentId:i triggerMethod:i _2 deltaNeutralOrderType _"
            ),
            given("deltaNeutralOrderType", "_8"),
            columns("_2 trailStopPrice:n _3"),
            *_LEGS,
            columns("_3 notHeld:f"),
            *_HEDGED,
            columns("_2 status _16"),
            _pegged_to_benchmark,
            _conditions,
            columns("adjustedOrderType _10 cashQty:n"),
        ),
    ),
    6: ("accountValue", (columns("_ key value currency account"),)),
    7: (
        "portfolioValue",
        (
            columns(
                f"_ {_INSTRUMENT} primaryExchange currency localSymbol _ position:n marketPrice:n"
                " marketValue:n averageCost:n unrealizedPnL:n realizedPnL:n account"
            ),
        ),
    ),
    9: ("nextOrderId", (columns("_ orderId:i"),)),
    10: (
        "contractDetails",
        (columns("reqId:i symbol secType _4 currency localSymbol _2 conId:i _7 primaryExchange"),),
    ),
    11: (
        "execution",
        (
            columns(
                f"reqId:i orderId:i {_LISTED} execId time account _ side shares:n price:n permId:i"
                " clientId:i _ cumQty:n avgPrice:n orderRef"
            ),
        ),
    ),
    15: ("managedAccounts", (columns("_ accounts"),)),
    17: (
        "historicalBars",
        (columns("reqId:i _2"), each("bars", "time open:n high:n low:n close:n volume:n _2")),
    ),
    46: ("tickText", (columns("_ reqId:i tickType:i value"),)),
    49: ("currentTime", (columns("_ time:i"),)),
    50: ("realtimeBar", (columns("_ reqId:i time:i open:n high:n low:n close:n volume:n"),)),
    51: ("fundamentals", (columns("_ reqId:i report"),)),
    52: ("contractDetailsEnd", (columns("_ reqId:i"),)),
    53: ("openOrdersEnd", ()),
    54: ("accountDownloadEnd", (columns("_ account"),)),
    55: ("executionsEnd", (columns("_ reqId:i"),)),
    59: ("commission", (columns("_ execId commission:n currency realizedPnL:n"),)),
    94: ("dailyPnL", (columns("reqId:i dailyPnL:n _ realizedPnL:n"),)),
    95: ("positionPnL", (columns("reqId:i _ dailyPnL:n"),)),
    101: (
        "completedOrder",
        (
            columns(f"{_LISTED} {_TERMS} permId:i outsideRth:f _27 deltaNeutralOrderType _"),
            given("deltaNeutralOrderType", "_4"),
            columns("_2 trailStopPrice:n _"),
            *_LEGS,
            columns("_3"),
            *_HEDGED,
            columns("_ status _2"),
            _pegged_to_benchmark,
            _conditions,
            columns("_6 filledQuantity:n _5 parentPermId:i"),
        ),
    ),
    102: ("completedOrdersEnd", ()),
}


def decode(fields: List[str]) -> Tuple[str, Record]:
    """Returns the message's name and fields; the name is empty for a message that we ignore."""
    name, steps = MESSAGES.get(int(fields[0]), ("", ()))
    record: Record = {}
    remaining = iter(fields)
    next(remaining)
    try:
        for step in steps:
            step(remaining, record)
    except (StopIteration, KeyError, ValueError) as problem:
        raise ValueError(
            f"The Gateway sent a message {name} that does not read: {problem!r}"
        ) from None
    return name, record
