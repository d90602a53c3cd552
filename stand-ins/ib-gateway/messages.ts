/**
 * Formats of the Gateway's messages in API version 178. A word names a value (an empty field if
 * absent). `=x` always sends x; `=max` and `=none` send the largest integer and float, with which
 * the real Gateway marks unset values.
 */
import { encodeFrame, type FieldValue } from './frames';

const instrument = 'conId symbol secType expiry =0 right multiplier';
const listed = `${instrument} exchange currency localSymbol tradingClass`;
const terms = 'action totalQuantity orderType lmtPrice auxPrice tif ocaGroup account = =0 orderRef';
const legs = '= =0 =0 =0 =max =max = =';
const margins = Array<string>(9).fill('=none').join(' ');

const layouts = {
  tickPrice: '=1 =6 reqId tickType price size =1',
  tickSize: '=2 =6 reqId tickType size',
  orderStatus:
    '=3 orderId status filled remaining avgFillPrice permId parentId lastFillPrice clientId whyHeld =0',
  error: '=4 =2 reqId code message =',
  openOrder: `=5 orderId ${listed} ${terms} clientId permId outsideRth =0 =0 goodAfterTime =
    = = = = goodTillDate = = = =0 = =-1 =0 = = = = = =max =0 =0 =0 =max ocaType =0 =0 =
    parentId triggerMethod = =0 =None = =0 = = = =? =0 =0 = =0 =0 trailStopPrice = = =
    ${legs} =0 = =IB =0 =0 = =0 =0 status ${margins} = = = = = =0 =0 =0
    =None =none =none =none =none =none =none =0 = = = =0 =0 =0 =0 =0 =max =max =0
    =max =max =none =none =none`,
  accountValue: '=6 =2 key value currency account',
  portfolioValue: `=7 =8 ${instrument} exchange currency localSymbol tradingClass position
    marketPrice marketValue averageCost unrealizedPnL realizedPnL account`,
  accountTime: '=8 =1 time',
  nextOrderId: '=9 =1 orderId',
  contractDetails: `=10 reqId symbol secType expiry =0 right exchange currency localSymbol
    tradingClass tradingClass conId minTick = =LMT,MKT,STP,STPLMT =SMART,NASDAQ,NYSE =1 =0 name
    primaryExchange = = = = =US/Eastern = = = =0 =0 =1 = = =26 = stockType =1 =1 =100`,
  execution: `=11 reqId orderId ${listed} execId time account venue side shares price permId
    clientId =0 cumQty avgPrice orderRef = = = =1 =0`,
  managedAccounts: '=15 =1 accounts',
  tickText: '=46 =6 reqId tickType value',
  currentTime: '=49 =1 time',
  realtimeBar: '=50 =3 reqId time open high low close volume average count',
  fundamentals: '=51 =1 reqId report',
  contractDetailsEnd: '=52 =1 reqId',
  openOrdersEnd: '=53 =1',
  accountDownloadEnd: '=54 =1 account',
  executionsEnd: '=55 =1 reqId',
  marketDataType: '=58 =1 reqId =1',
  commission: '=59 =1 execId commission currency realizedPnL =none =',
  position: `=61 =3 account ${listed} position averageCost`,
  positionsEnd: '=62 =1',
  dailyPnL: '=94 reqId dailyPnL unrealizedPnL realizedPnL',
  positionPnL: '=95 reqId position dailyPnL unrealizedPnL realizedPnL marketValue',
  completedOrder: `=101 ${listed} ${terms} permId outsideRth =0 =0 goodAfterTime = = = =
    goodTillDate = = = =0 = =-1 = = = = = =max =0 =0 =max ocaType triggerMethod = =0 =None =
    =0 =0 =0 = =0 =0 trailStopPrice = ${legs} = =IB =0 =0 = =0 status =0 =0 =0 trailStopPrice
    =none =0 =0 =0 = filled =0 =0 = =0 =0 parentPermId completedTime completedStatus
    =max =max =none =none =none`,
  completedOrdersEnd: '=102',
} as const;

export type MessageName = keyof typeof layouts;

const unset: Record<string, string> = { max: '2147483647', none: '1.7976931348623157E308' };
const words = new Map(
  Object.entries(layouts).map(([name, layout]) => [name, layout.trim().split(/\s+/)]),
);

export function message(name: MessageName, values: object = {}): Buffer {
  const known = values as Record<string, FieldValue>;
  return encodeFrame(
    words.get(name)!.map((word) => {
      if (!word.startsWith('=')) return known[word];
      const constant = word.slice(1);
      return unset[constant] ?? constant;
    }),
  );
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
  const rows = bars.flatMap(({ time, open, high, low, close, volume }) => [
    ...[time, open, high, low, close, volume, (high + low + close) / 3, Math.ceil(volume / 100)],
  ]);
  return encodeFrame([17, reqId, start, end, bars.length, ...rows]);
}
