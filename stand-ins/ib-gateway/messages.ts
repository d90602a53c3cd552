/**
 * The Gateway's messages in API version 178: the fields of each, in sequence, with their default
 * values.
 */
import { encodeFrame, type FieldValue } from './frames';
import { completedOrder, contract, openOrder, UNSET_NUMBER } from './order-fields';

const messages = {
  tickPrice: {
    messageId: 1,
    version: 6,
    reqId: '',
    tickType: '',
    price: '',
    size: '',
    attributes: 1,
  },
  tickSize: { messageId: 2, version: 6, reqId: '', tickType: '', size: '' },
  orderStatus: {
    messageId: 3,
    orderId: '',
    status: '',
    filled: '',
    remaining: '',
    avgFillPrice: '',
    permId: '',
    parentId: '',
    lastFillPrice: '',
    clientId: '',
    whyHeld: '',
    marketCapPrice: 0,
  },
  error: { messageId: 4, version: 2, reqId: '', code: '', message: '', details: '' },
  openOrder,
  accountValue: { messageId: 6, version: 2, key: '', value: '', currency: '', account: '' },
  portfolioValue: {
    messageId: 7,
    version: 8,
    ...contract,
    position: '',
    marketPrice: '',
    marketValue: '',
    averageCost: '',
    unrealizedPnL: '',
    realizedPnL: '',
    account: '',
  },
  nextOrderId: { messageId: 9, version: 1, orderId: '' },
  contractDetails: {
    messageId: 10,
    reqId: '',
    symbol: '',
    secType: '',
    expiry: '',
    strike: 0,
    right: '',
    exchange: '',
    currency: '',
    localSymbol: '',
    marketName: '',
    tradingClass: '',
    conId: '',
    minTick: '',
    multiplier: '',
    orderTypes: 'LMT,MKT,STP,STPLMT',
    validExchanges: 'SMART,NASDAQ,NYSE',
    priceMagnifier: 1,
    underlyingConId: 0,
    name: '',
    primaryExchange: '',
    contractMonth: '',
    industry: '',
    category: '',
    subcategory: '',
    timeZone: 'US/Eastern',
    tradingHours: '',
    liquidHours: '',
    evRule: '',
    evMultiplier: 0,
    secIdCount: 0,
    aggregatedGroup: 1,
    underlyingSymbol: '',
    underlyingSecType: '',
    marketRuleIds: 26,
    realExpirationDate: '',
    stockType: '',
    minSize: 1,
    sizeIncrement: 1,
    suggestedSizeIncrement: 100,
  },
  execution: {
    messageId: 11,
    reqId: '',
    orderId: '',
    ...contract,
    execId: '',
    time: '',
    account: '',
    venue: '',
    side: '',
    shares: '',
    price: '',
    permId: '',
    clientId: '',
    liquidation: 0,
    cumQty: '',
    avgPrice: '',
    orderRef: '',
    evRule: '',
    evMultiplier: '',
    modelCode: '',
    lastLiquidity: 1,
    pendingPriceRevision: 0,
  },
  managedAccounts: { messageId: 15, version: 1, accounts: '' },
  tickText: { messageId: 46, version: 6, reqId: '', tickType: '', value: '' },
  currentTime: { messageId: 49, version: 1, time: '' },
  realtimeBar: {
    messageId: 50,
    version: 3,
    reqId: '',
    time: '',
    open: '',
    high: '',
    low: '',
    close: '',
    volume: '',
    average: '',
    count: '',
  },
  fundamentals: { messageId: 51, version: 1, reqId: '', report: '' },
  contractDetailsEnd: { messageId: 52, version: 1, reqId: '' },
  openOrdersEnd: { messageId: 53, version: 1 },
  accountDownloadEnd: { messageId: 54, version: 1, account: '' },
  executionsEnd: { messageId: 55, version: 1, reqId: '' },
  marketDataType: { messageId: 58, version: 1, reqId: '', marketDataType: 1 },
  commission: {
    messageId: 59,
    version: 1,
    execId: '',
    commission: '',
    currency: '',
    realizedPnL: '',
    yield: UNSET_NUMBER,
    yieldRedemptionDate: '',
  },
  position: {
    messageId: 61,
    version: 3,
    account: '',
    ...contract,
    position: '',
    averageCost: '',
  },
  positionsEnd: { messageId: 62, version: 1 },
  dailyPnL: { messageId: 94, reqId: '', dailyPnL: '', unrealizedPnL: '', realizedPnL: '' },
  positionPnL: {
    messageId: 95,
    reqId: '',
    position: '',
    dailyPnL: '',
    unrealizedPnL: '',
    realizedPnL: '',
    marketValue: '',
  },
  completedOrder,
  completedOrdersEnd: { messageId: 102 },
};

export type MessageName = keyof typeof messages;

/** What `values` lacks is sent with its default; what the message doesn't have is ignored. */
export function message(name: MessageName, values: object = {}): Buffer {
  const given = values as Record<string, FieldValue>;
  const fields = Object.entries<FieldValue>(messages[name]);
  return encodeFrame(fields.map(([field, standard]) => given[field] ?? standard));
}

export interface HistoryBar {
  time: string;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
}

export function historyMessage(reqId: string, start: string, end: string, bars: HistoryBar[]) {
  const rows = bars.flatMap(({ time, open, high, low, close, volume }) => {
    const average = (high + low + close) / 3;
    const tradeCount = Math.ceil(volume / 100);
    return [time, open, high, low, close, volume, average, tradeCount];
  });
  return encodeFrame([17, reqId, start, end, bars.length, ...rows]);
}
