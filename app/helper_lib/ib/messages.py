"""The Gateway's messages: the id, name and ordered fields of each.

In a layout, each word is a field's name and type: plain for text, `:n` a number, `:i` an integer,
`:f` a boolean, `:p` a message for people; `_` is skipped. Unset numbers decode as None.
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
    parsed = [
        (name, _KINDS[kind]) for name, _, kind in (word.partition(":") for word in layout.split())
    ]

    def read(fields: Iterator[str], record: Record) -> None:
        for name, convert in parsed:
            text = next(fields)
            if name != "_":
                record[name] = convert(text)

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
        for _ in range(5):
            next(fields)


_INSTRUMENT = "conId:i symbol secType expiry strike:n right multiplier"
_LISTED = f"{_INSTRUMENT} exchange currency localSymbol tradingClass"
_TERMS = (
    "action totalQuantity:n orderType lmtPrice:n auxPrice:n tif ocaGroup account openClose"
    " origin:i orderRef"
)
_SCALE = (
    "scalePriceAdjustValue:n scalePriceAdjustInterval:i scaleProfitOffset:n scaleAutoReset:f"
    " scaleInitPosition:i scaleInitFillQty:i scaleRandomPercent:f"
)
_LEGS: Tuple[Step, ...] = (
    columns("comboLegsDescription"),
    each(
        "comboLegs",
        "conId:i ratio:i action exchange openClose:i shortSaleSlot:i designatedLocation exemptCode:i",
    ),
    each("orderComboLegs", "price:n"),
    each("smartComboRoutingParams", "tag value"),
    columns("scaleInitLevelSize:i scaleSubsLevelSize:i scalePriceIncrement:n"),
    given("scalePriceIncrement", _SCALE),
    columns("hedgeType"),
    given("hedgeType", "hedgeParam"),
)


def _algorithm(fields: Iterator[str], record: Record) -> None:
    record["algoStrategy"] = next(fields)
    if record["algoStrategy"]:
        each("algoParams", "tag value")(fields, record)


_HEDGED: Tuple[Step, ...] = (
    columns("hasDeltaNeutralContract:f"),
    given("hasDeltaNeutralContract", "_ _ _"),
    _algorithm,
)

_OPEN_ORDER: Tuple[Step, ...] = (
    columns(
        f"orderId:i {_LISTED} {_TERMS} clientId:i permId:i outsideRth:f hidden:f discretionaryAmt:n"
        " goodAfterTime _ faGroup faMethod faPercentage modelCode goodTillDate rule80A"
        " percentOffset:n settlingFirm shortSaleSlot:i designatedLocation exemptCode:i"
        " auctionStrategy:i startingPrice:n stockRefPrice:n delta:n stockRangeLower:n"
        " stockRangeUpper:n displaySize:i blockOrder:f sweepToFill:f allOrNone:f minQty:i"
        " ocaType:i eTradeOnly:f firmQuoteOnly:f nbboPriceCap:n parentId:i triggerMethod:i"
        " volatility:n volatilityType:i deltaNeutralOrderType deltaNeutralAuxPrice:n"
    ),
    given("deltaNeutralOrderType", "_ _ _ _ _ _ _ _"),
    columns(
        "continuousUpdate:i referencePriceType:i trailStopPrice:n trailingPercent:n"
        " basisPoints:n basisPointsType:i"
    ),
    *_LEGS,
    columns("optOutSmartRouting:f clearingAccount clearingIntent notHeld:f"),
    *_HEDGED,
    columns(
        "solicited:f whatIf:f status _ _ _ _ _ _ _ _ _ commission:n minCommission:n"
        " maxCommission:n commissionCurrency warningText:p randomizeSize:f randomizePrice:f"
    ),
    _pegged_to_benchmark,
    _conditions,
    columns(
        "adjustedOrderType triggerPrice:n _ lmtPriceOffset:n adjustedStopPrice:n"
        " adjustedStopLimitPrice:n adjustedTrailingAmount:n adjustableTrailingUnit:i"
        " softDollarName softDollarValue _ cashQty:n"
    ),
)

_COMPLETED_ORDER: Tuple[Step, ...] = (
    columns(
        f"{_LISTED} {_TERMS} permId:i outsideRth:f hidden:f discretionaryAmt:n goodAfterTime"
        " faGroup faMethod faPercentage modelCode goodTillDate rule80A percentOffset:n"
        " settlingFirm shortSaleSlot:i designatedLocation exemptCode:i startingPrice:n"
        " stockRefPrice:n delta:n stockRangeLower:n stockRangeUpper:n displaySize:i"
        " sweepToFill:f allOrNone:f minQty:i ocaType:i triggerMethod:i volatility:n"
        " volatilityType:i deltaNeutralOrderType deltaNeutralAuxPrice:n"
    ),
    given("deltaNeutralOrderType", "_ _ _ _"),
    columns("continuousUpdate:i referencePriceType:i trailStopPrice:n trailingPercent:n"),
    *_LEGS,
    columns("clearingAccount clearingIntent notHeld:f"),
    *_HEDGED,
    columns("solicited:f status randomizeSize:f randomizePrice:f"),
    _pegged_to_benchmark,
    _conditions,
    columns(
        "_ lmtPriceOffset:n cashQty:n _ _ _ filledQuantity:n _ _ _ _ _ parentPermId:i"
        " completedTime completedStatus:p"
    ),
)

MESSAGES: Dict[int, Tuple[str, Tuple[Step, ...]]] = {
    1: ("tickPrice", (columns("_ reqId:i tickType:i price:n size:n attributes:i"),)),
    2: ("tickSize", (columns("_ reqId:i tickType:i size:n"),)),
    3: (
        "orderStatus",
        (
            columns(
                "orderId:i status filled:n remaining:n avgFillPrice:n permId:i parentId:i"
                " lastFillPrice:n clientId:i whyHeld marketCapPrice:n"
            ),
        ),
    ),
    4: ("error", (columns("_ reqId:i code:i message:p details"),)),
    5: ("openOrder", _OPEN_ORDER),
    6: ("accountValue", (columns("_ key value currency account"),)),
    7: (
        "portfolioValue",
        (
            columns(
                f"_ {_INSTRUMENT} primaryExchange currency localSymbol tradingClass position:n"
                " marketPrice:n marketValue:n averageCost:n unrealizedPnL:n realizedPnL:n account"
            ),
        ),
    ),
    9: ("nextOrderId", (columns("_ orderId:i"),)),
    10: (
        "contractDetails",
        (
            columns(
                "reqId:i symbol secType _ _ _ _ currency localSymbol _ _ conId:i _ _ _ _ _ _ _"
                " primaryExchange"
            ),
        ),
    ),
    11: (
        "execution",
        (
            columns(
                f"reqId:i orderId:i {_LISTED} execId time account execExchange side shares:n"
                " price:n permId:i clientId:i liquidation:i cumQty:n avgPrice:n orderRef evRule"
                " evMultiplier:n modelCode lastLiquidity:i"
            ),
        ),
    ),
    15: ("managedAccounts", (columns("_ accounts"),)),
    17: (
        "historicalBars",
        (
            columns("reqId:i start end"),
            each("bars", "time open:n high:n low:n close:n volume:n average:n count:i"),
        ),
    ),
    46: ("tickText", (columns("_ reqId:i tickType:i value"),)),
    49: ("currentTime", (columns("_ time:i"),)),
    50: (
        "realtimeBar",
        (columns("_ reqId:i time:i open:n high:n low:n close:n volume:n average:n count:i"),),
    ),
    51: ("fundamentals", (columns("_ reqId:i report"),)),
    52: ("contractDetailsEnd", (columns("_ reqId:i"),)),
    53: ("openOrdersEnd", ()),
    54: ("accountDownloadEnd", (columns("_ account"),)),
    55: ("executionsEnd", (columns("_ reqId:i"),)),
    58: ("marketDataType", (columns("_ reqId:i marketDataType:i"),)),
    59: ("commission", (columns("_ execId commission:n currency realizedPnL:n"),)),
    94: ("dailyPnL", (columns("reqId:i dailyPnL:n unrealizedPnL:n realizedPnL:n"),)),
    95: ("positionPnL", (columns("reqId:i position:n dailyPnL:n"),)),
    101: ("completedOrder", _COMPLETED_ORDER),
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
