/**
 * The Gateway's messages in API version 178: the fields of each, in sequence.
 *
 * In a layout, each word is a field's name, perhaps with the value that it has by default; `=x` is
 * always x. What has no value is sent empty, or with `:i` and `:n` as the largest integer or float,
 * by which the Gateway marks it.
 */
import { encodeFrame, type FieldValue } from './frames';

/**
 * The keys are the letters that follow a colon in a layout. The values are the largest 32-bit
 * integer and the largest double, written as Java prints it.
 */
const LARGEST: Record<string, string> = { i: '2147483647', n: '1.7976931348623157E308' };

/**
 * Line breaks in these texts are just separators, since layouts are split at any white space.
 * `contractDetails` doesn't use this group, because its fields come in another sequence.
 */
const contract = `conId symbol secType expiry strike=0 right multiplier exchange currency
  localSymbol tradingClass`;

/**
 * Open and completed orders share this group and those below. A change here moves the fields of
 * both messages, so a field that only one of them has belongs in its layout.
 */
const orderTerms = `action totalQuantity orderType lmtPrice auxPrice tif ocaGroup account openClose
  origin=0 orderRef`;
const advisorAllocation = 'faGroup faMethod faPercentage modelCode';
const shortSale = 'shortSaleSlot=0 designatedLocation exemptCode=-1';
const peggedPrices = 'startingPrice stockRefPrice delta stockRangeLower stockRangeUpper';
/**
 * Ends here because an open order continues with four more delta-neutral fields, while a completed
 * order goes straight on to the short sale fields below.
 */
const volatility = `volatility volatilityType=0 deltaNeutralOrderType=None deltaNeutralAuxPrice
  deltaNeutralConId=0`;
const deltaNeutralShortSale = `deltaNeutralShortSale=0 deltaNeutralShortSaleSlot=0
  deltaNeutralDesignatedLocation`;
const trail = 'continuousUpdate=0 referencePriceType=0 trailStopPrice trailingPercent';
/**
 * The three counts stay 0, so no list entries follow them. A layout has a fixed number of fields
 * and couldn't describe such entries.
 */
const legsAndScale = `comboLegsDescription comboLegCount=0 orderComboLegCount=0
  smartComboRoutingParamCount=0 scaleInitLevelSize:i scaleSubsLevelSize:i scalePriceIncrement
  hedgeType`;
/**
 * With 0 for `hasDeltaNeutralContract` and an empty `algoStrategy`, the client expects no further
 * details of either. Other values would make it read the following fields as those details.
 */
const clearing = `clearingAccount clearingIntent=IB notHeld=0 hasDeltaNeutralContract=0 algoStrategy
  solicited=0`;
const priceRules = `minTradeQty:i minCompeteSize:i competeAgainstBestOffset:n midOffsetAtWhole:n
  midOffsetAtHalf:n`;

/**
 * Fields have no names on the wire; the client knows them by position alone. A word too many or
 * too few shifts everything after it. The leading constants tell the client which message it
 * reads. A space at either end of a layout would add an empty field.
 */
const layouts = {
  tickPrice: '=1 =6 reqId tickType price size attributes=1',
  tickSize: '=2 =6 reqId tickType size',
  orderStatus: `=3 orderId status filled remaining avgFillPrice permId parentId lastFillPrice
    clientId whyHeld marketCapPrice=0`,
  error: '=4 =2 reqId=-1 code message details',
  openOrder: `=5 orderId ${contract} ${orderTerms} clientId permId outsideRth hidden=0
    discretionaryAmt=0 goodAfterTime sharesAllocation ${advisorAllocation} goodTillDate rule80A
    percentOffset settlingFirm ${shortSale} auctionStrategy=0 ${peggedPrices} displaySize:i
    blockOrder=0 sweepToFill=0 allOrNone=0 minQty:i ocaType eTradeOnly=0 firmQuoteOnly=0
    nbboPriceCap parentId triggerMethod ${volatility} deltaNeutralSettlingFirm
    deltaNeutralClearingAccount deltaNeutralClearingIntent deltaNeutralOpenClose=?
    ${deltaNeutralShortSale} ${trail} basisPoints basisPointsType ${legsAndScale}
    optOutSmartRouting=0 ${clearing} whatIf=0 status initMarginBefore:n maintMarginBefore:n
    equityWithLoanBefore:n initMarginChange:n maintMarginChange:n equityWithLoanChange:n
    initMarginAfter:n maintMarginAfter:n equityWithLoanAfter:n commission minCommission
    maxCommission commissionCurrency warningText randomizeSize=0 randomizePrice=0 conditionCount=0
    adjustedOrderType=None triggerPrice:n adjustedTrailStopPrice:n lmtPriceOffset:n
    adjustedStopPrice:n adjustedStopLimitPrice:n adjustedTrailingAmount:n adjustableTrailingUnit=0
    softDollarName softDollarValue softDollarDisplayName cashQty=0 dontUseAutoPriceForHedge=0
    isOmsContainer=0 discretionaryUpToLimitPrice=0 usePriceMgmtAlgo=0 duration:i postToAts:i
    autoCancelParent=0 ${priceRules}`,
  accountValue: '=6 =2 key value currency account',
  portfolioValue: `=7 =8 ${contract} position marketPrice marketValue averageCost unrealizedPnL
    realizedPnL account`,
  nextOrderId: '=9 =1 orderId',
  contractDetails: `=10 reqId symbol secType expiry strike=0 right exchange currency localSymbol
    marketName tradingClass conId minTick multiplier orderTypes=LMT,MKT,STP,STPLMT
    validExchanges=SMART,NASDAQ,NYSE priceMagnifier=1 underlyingConId=0 name primaryExchange
    contractMonth industry category subcategory timeZone=US/Eastern tradingHours liquidHours evRule
    evMultiplier=0 secIdCount=0 aggregatedGroup=1 underlyingSymbol underlyingSecType
    marketRuleIds=26 realExpirationDate stockType minSize=1 sizeIncrement=1
    suggestedSizeIncrement=100`,
  execution: `=11 reqId orderId ${contract} execId time account venue side shares price permId
    clientId liquidation=0 cumQty avgPrice orderRef evRule evMultiplier modelCode lastLiquidity=1
    pendingPriceRevision=0`,
  managedAccounts: '=15 =1 accounts',
  tickText: '=46 =6 reqId tickType value',
  currentTime: '=49 =1 time',
  realtimeBar: '=50 =3 reqId time open high low close volume average count',
  fundamentals: '=51 =1 reqId report',
  contractDetailsEnd: '=52 =1 reqId',
  openOrdersEnd: '=53 =1',
  accountDownloadEnd: '=54 =1 account',
  executionsEnd: '=55 =1 reqId',
  marketDataType: '=58 =1 reqId marketDataType=1',
  commission: '=59 =1 execId commission currency realizedPnL:n yield:n yieldRedemptionDate',
  dailyPnL: '=94 reqId dailyPnL unrealizedPnL realizedPnL',
  positionPnL: '=95 reqId position dailyPnL unrealizedPnL realizedPnL marketValue',
  completedOrder: `=101 ${contract} ${orderTerms} permId outsideRth hidden=0 discretionaryAmt=0
    goodAfterTime ${advisorAllocation} goodTillDate rule80A percentOffset settlingFirm ${shortSale}
    ${peggedPrices} displaySize:i sweepToFill=0 allOrNone=0 minQty:i ocaType triggerMethod
    ${volatility} ${deltaNeutralShortSale} ${trail} ${legsAndScale} ${clearing} status
    randomizeSize=0 randomizePrice=0 conditionCount=0 stopPrice lmtPriceOffset:n cashQty=0
    dontUseAutoPriceForHedge=0 isOmsContainer=0 autoCancelDate filled refFuturesConId=0
    autoCancelParent=0 shareholder imbalanceOnly=0 routeMarketableToBbo=0 parentPermId
    completedTime completedStatus ${priceRules}`,
  completedOrdersEnd: '=102',
};

/**
 * Ties callers to the layouts: a name without a layout doesn't compile.
 */
export type MessageName = keyof typeof layouts;

/**
 * Layouts are parsed once, when the module loads. A word that doesn't fit the pattern, such as
 * `a-b`, fails right then and not when its message is first sent.
 */
const fields = new Map(
  Object.entries(layouts).map(([message, layout]) => {
    const read = (word: string) => {
      // `strike=0` gives the name `strike` and the value `0`; `minQty:i` gives the name `minQty`
      // and the type `i`; `=5` gives an empty name and the value `5`. All after the first `=` is
      // the value, so lists with commas stay whole.
      const [, name = '', type = '', value = ''] = /^(\w*)(?::(\w)|=(.*))?$/.exec(word)!;
      // Without a type, the lookup finds nothing and the written value counts, or an empty text if
      // there is none.
      return { name, standard: LARGEST[type] ?? value };
    };
    return [message, layout.split(/\s+/).map(read)];
  }),
);

/** What the message doesn't have is ignored. */
export function message(name: MessageName, values: object = {}): Buffer {
  const given = values as Record<string, FieldValue>;
  // Only null and undefined fall back to the standard value; 0, false and an empty text are sent
  // as given. Constants have an empty name, which callers don't pass, so they stay constant. For
  // example, an `error` with code 1100 and the message `x` becomes 4, 2, -1, 1100, `x` and an
  // empty field.
  return encodeFrame(fields.get(name)!.map((field) => given[field.name] ?? field.standard));
}
