"""Our requests to the Gateway: the fields of each, in wire order.

In a layout, each word names a value (sent empty if absent); `=x` always sends x, `=` an empty
field.
"""

from __future__ import annotations

from typing import Any, Dict, List, Mapping

from .wire import frame

_CONTRACT = (
    "conId symbol secType expiry strike right multiplier exchange primaryExchange currency"
    " localSymbol tradingClass"
)

_ORDER = f"""
    orderId {_CONTRACT} secIdType secId
    action totalQuantity orderType lmtPrice auxPrice
    tif ocaGroup account openClose origin orderRef transmit parentId
    blockOrder sweepToFill displaySize triggerMethod outsideRth hidden
    = discretionaryAmt goodAfterTime goodTillDate
    faGroup faMethod faPercentage modelCode
    shortSaleSlot designatedLocation exemptCode
    ocaType rule80A settlingFirm allOrNone minQty percentOffset
    eTradeOnly firmQuoteOnly nbboPriceCap
    auctionStrategy startingPrice stockRefPrice delta stockRangeLower stockRangeUpper
    overridePercentageConstraints
    volatility volatilityType deltaNeutralOrderType deltaNeutralAuxPrice
    continuousUpdate referencePriceType
    trailStopPrice trailingPercent
    scaleInitLevelSize scaleSubsLevelSize scalePriceIncrement
    scaleTable activeStartTime activeStopTime
    hedgeType optOutSmartRouting clearingAccount clearingIntent notHeld
    =0 algoStrategy algoId whatIf
    orderMiscOptions solicited randomizeSize randomizePrice
    =0 adjustedOrderType triggerPrice lmtPriceOffset
    adjustedStopPrice adjustedStopLimitPrice adjustedTrailingAmount adjustableTrailingUnit
    extOperator softDollarName softDollarValue cashQty
    decisionMaker decisionAlgo executionTrader executionAlgo
    dontUseAutoPriceForHedge isOmsContainer discretionaryUpToLimitPrice usePriceMgmtAlgo
    duration postToAts autoCancelParent advancedErrorOverride manualOrderTime
"""

_LAYOUTS = {
    "startApi": "=71 =2 clientId =",
    "currentTime": "=49 =1",
    "accountUpdates": "=6 =2 subscribe account",
    "dailyPnL": "=92 reqId account modelCode",
    "positionPnL": "=94 reqId account modelCode conId",
    "openOrders": "=5 =1",
    "allOpenOrders": "=16 =1",
    "completedOrders": "=99 apiOnly",
    "executions": "=7 =3 reqId clientId account time symbol secType exchange side",
    "placeOrder": f"=3 {_ORDER}",
    "cancelOrder": "=4 =1 orderId manualOrderCancelTime",
    "contractDetails": f"=9 =8 reqId {_CONTRACT} includeExpired secIdType secId issuerId",
    "quotes": f"=1 =11 reqId {_CONTRACT} =0 genericTicks snapshot regulatorySnapshot =",
    "cancelQuotes": "=2 =1 reqId",
    "realtimeBars": f"=50 =3 reqId {_CONTRACT} barSize whatToShow useRth =",
    "cancelRealtimeBars": "=51 =1 reqId",
    "historicalBars": (
        f"=20 reqId {_CONTRACT} includeExpired endTime barSize duration useRth whatToShow"
        " dateFormat keepUpToDate ="
    ),
    "fundamentals": (
        "=52 =2 reqId conId symbol secType exchange primaryExchange currency localSymbol"
        " reportType ="
    ),
}

_FIELDS: Dict[str, List[str]] = {name: layout.split() for name, layout in _LAYOUTS.items()}


def encode(name: str, values: Mapping[str, Any]) -> bytes:
    fields = _FIELDS[name]
    unknown = set(values).difference(fields)
    if unknown:
        raise ValueError(f'The request {name} has no field {", ".join(sorted(unknown))}.')
    return frame(field[1:] if field[0] == "=" else values.get(field) for field in fields)
