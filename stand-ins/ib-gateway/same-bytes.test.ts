import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  BarSizeSetting,
  EventName,
  IBApi,
  OrderAction,
  OrderType,
  SecType,
  TimeInForce,
  WhatToShow,
  type Order,
} from '@stoqey/ib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { contractIdOf } from './contracts';
import { startIbGatewayStandIn, type IbGatewayStandIn, type ReceivedMessage } from './index';
import { python } from '../../tests/helpers/python';

/**
 * Sends the same requests with our client and the maintained library. Their bytes must be
 * identical: one extra or missing field would turn an order into another.
 */
const clientId = 77;
const driver = path.resolve(import.meta.dirname, '../../tests/python/ib_client_driver.py');
const account = 'DU1234567';
const contract = { symbol: 'AAPL', secType: SecType.STK, exchange: 'SMART', currency: 'USD' };

/** `id` is that of our first message; the ids of exits follow their entry's. */
interface Case {
  /**
   * Serves as test title and as key in `sent`, so it must be unique: a second case of the same
   * name would overwrite the first one's result.
   */
  name: string;
  /**
   * Goes to the Python driver as JSON, so the values must survive `JSON.stringify`.
   */
  ours: [call: string, values: object];
  theirs: (ib: IBApi, id: number) => void;
}

/**
 * An order in our client's terms, and below it the same order in the library's. Cases spread both
 * and state only what differs, so a change here must be made in `buy` too.
 */
const ticket = {
  symbol: 'AAPL',
  side: 'buy',
  orderType: 'limit',
  quantity: 100,
  limitPrice: 99.5,
  stopPrice: null,
  takeProfitPrice: null,
  stopLossTriggerPrice: null,
  stopLossLimitPrice: null,
  stopLossQuantity: null,
  outsideRth: false,
  tif: 'DAY',
  orderRef: 'MANUAL-1',
};
const buy: Order = {
  action: OrderAction.BUY,
  totalQuantity: 100,
  orderType: OrderType.LMT,
  lmtPrice: 99.5,
  tif: TimeInForce.DAY,
  account,
  orderRef: 'MANUAL-1',
  transmit: true,
  outsideRth: false,
};
/**
 * Base for the exits of a group. It allows trading outside regular hours, which the stops below
 * switch off again.
 */
const sell: Order = { ...buy, action: OrderAction.SELL, outsideRth: true };

const orders: Case[] = [
  {
    name: 'a limit order',
    ours: ['orders', { payload: ticket }],
    theirs: (ib, id) => ib.placeOrder(id, contract, buy),
  },
  {
    name: 'a market order to sell, good until cancelled, with a reference that the API refuses',
    ours: [
      'orders',
      {
        payload: {
          ...ticket,
          side: 'sell',
          orderType: 'market',
          limitPrice: null,
          quantity: 7,
          tif: 'GTC',
          outsideRth: true,
          orderRef: 'é 1',
        },
      },
    ],
    // The `é` is expected to arrive as `?`, with the rest of the reference intact. `lmtPrice` must
    // be set to undefined, or the 99.5 from `buy` would remain in a market order.
    theirs: (ib, id) =>
      ib.placeOrder(id, contract, {
        ...buy,
        action: OrderAction.SELL,
        orderType: OrderType.MKT,
        lmtPrice: undefined,
        totalQuantity: 7,
        tif: TimeInForce.GTC,
        orderRef: '? 1',
      }),
  },
  {
    name: 'a stop order, priced below a dollar',
    ours: [
      'orders',
      { payload: { ...ticket, orderType: 'stop', limitPrice: null, stopPrice: 0.0001 } },
    ],
    // The trigger of a stop travels in `auxPrice`. 0.0001 is the smallest step that `findFault`
    // accepts below a dollar: times 10,000 it gives exactly 1.
    theirs: (ib, id) =>
      ib.placeOrder(id, contract, {
        ...buy,
        orderType: OrderType.STP,
        lmtPrice: undefined,
        auxPrice: 0.0001,
      }),
  },
  {
    name: 'a stop-limit order of a share class, outside regular hours',
    ours: [
      'orders',
      {
        payload: {
          ...ticket,
          symbol: 'BRK.B',
          orderType: 'stop',
          limitPrice: 501,
          stopPrice: 500.25,
          outsideRth: true,
        },
      },
    ],
    // Our ticket says only `stop`; the limit price beside the stop price is what makes it `STP
    // LMT`. The dot in the symbol becomes a space.
    theirs: (ib, id) =>
      ib.placeOrder(
        id,
        { ...contract, symbol: 'BRK B' },
        {
          ...buy,
          orderType: OrderType.STP_LMT,
          lmtPrice: 501,
          auxPrice: 500.25,
          outsideRth: true,
        },
      ),
  },
  {
    name: 'a group of entry, target and stop, of which the last one transmits',
    ours: [
      'orders',
      {
        payload: {
          ...ticket,
          outsideRth: true,
          takeProfitPrice: 110,
          stopLossTriggerPrice: 95,
          stopLossLimitPrice: 94.95,
          stopLossQuantity: 60,
        },
      },
    ],
    // The three orders take consecutive ids, and both exits name the entry as parent. Entry and
    // target hold back with `transmit: false`; the stop inherits true from `buy` by way of `sell`.
    // The target sells the full 100, the stop only its own 60.
    theirs: (ib, id) =>
      ib
        .placeOrder(id, contract, { ...buy, outsideRth: true, transmit: false })
        .placeOrder(id + 1, contract, {
          ...sell,
          parentId: id,
          lmtPrice: 110,
          orderRef: 'MANUAL-1-TP',
          transmit: false,
        })
        .placeOrder(id + 2, contract, {
          ...sell,
          parentId: id,
          orderType: OrderType.STP_LMT,
          totalQuantity: 60,
          lmtPrice: 94.95,
          outsideRth: false,
          auxPrice: 95,
          orderRef: 'MANUAL-1-SL',
        }),
  },
  {
    name: 'a market entry with a bare stop',
    ours: [
      'orders',
      {
        payload: { ...ticket, orderType: 'market', limitPrice: null, stopLossTriggerPrice: 95 },
      },
    ],
    // Without a target the stop is the second order, at `id + 1`, and so the one that transmits.
    // Having no limit price, it is a plain `STP`.
    theirs: (ib, id) =>
      ib
        .placeOrder(id, contract, {
          ...buy,
          orderType: OrderType.MKT,
          lmtPrice: undefined,
          transmit: false,
        })
        .placeOrder(id + 1, contract, {
          ...sell,
          outsideRth: false,
          parentId: id,
          orderType: OrderType.STP,
          lmtPrice: undefined,
          auxPrice: 95,
          orderRef: 'MANUAL-1-SL',
        }),
  },
  {
    name: 'a changed stop of that group, whose limit moves along',
    ours: ['change', { orderRef: 'MANUAL-1-SL', orderType: 'STP LMT', price: 94, quantity: 50 }],
    // Our client asks for the open orders before it sends the change, so the library must do so
    // too. The stop keeps its id, and its entry is two ids earlier. The limit keeps its distance
    // from the trigger: 95 and 94.95 become 94 and 93.95. This case also states fields as false or
    // 0 that the new orders above leave out.
    theirs: (ib, id) =>
      ib.reqAllOpenOrders().placeOrder(
        id,
        { ...contract, conId: contractIdOf('AAPL') },
        {
          ...sell,
          parentId: id - 2,
          orderType: OrderType.STP_LMT,
          totalQuantity: 50,
          lmtPrice: 93.95,
          outsideRth: false,
          auxPrice: 94,
          orderRef: 'MANUAL-1-SL',
          hidden: false,
          discretionaryAmt: 0,
          blockOrder: false,
          sweepToFill: false,
          allOrNone: false,
          triggerMethod: 0,
          notHeld: false,
        },
      ),
  },
  {
    name: 'a cancel',
    ours: ['cancel', { order_id: 4 }],
    // The id is fixed on both sides, so the one passed in is ignored.
    theirs: (ib) => ib.cancelOrder(4),
  },
];

/**
 * These follow the orders, so no order message of ours is left when their ids are looked up in
 * `beforeAll`.
 */
const requests: Case[] = [
  {
    name: 'the open orders of all clients',
    ours: ['open_orders', {}],
    theirs: (ib) => ib.reqAllOpenOrders(),
  },
  { name: 'own orders', ours: ['own_open_orders', {}], theirs: (ib) => ib.reqOpenOrders() },
  {
    name: 'completed orders',
    ours: ['completed_orders', {}],
    theirs: (ib) => ib.reqCompletedOrders(false),
  },
  { name: 'fills', ours: ['executions', {}], theirs: (ib, id) => ib.reqExecutions(id, {}) },
  {
    name: 'account values',
    ours: ['follow_account', { account }],
    theirs: (ib) => ib.reqAccountUpdates(true, account),
  },
  {
    name: 'the day’s profit',
    ours: ['follow_daily_pnl', { account }],
    theirs: (ib, id) => ib.reqPnL(id, account),
  },
  {
    name: 'the day’s profit of a position',
    ours: ['follow_position_pnl', { account, conId: 532640894 }],
    theirs: (ib, id) => ib.reqPnLSingle(id, account, '', 532640894),
  },
  {
    name: 'contract details',
    ours: ['contract_details', { symbol: 'AAPL' }],
    theirs: (ib, id) => ib.reqContractDetails(id, contract),
  },
  {
    name: 'quotes',
    ours: ['follow_quotes', { symbol: 'AAPL' }],
    theirs: (ib, id) => ib.reqMktData(id, contract, '318', false, false),
  },
  {
    name: '5-second bars',
    ours: ['follow_bars', { symbol: 'AAPL' }],
    theirs: (ib, id) => ib.reqRealTimeBars(id, contract, 5, WhatToShow.TRADES, false),
  },
  {
    name: 'historical bars',
    ours: ['historical_bars', { symbol: 'AAPL', duration: '600 S', bar_size: '1 min' }],
    theirs: (ib, id) =>
      ib.reqHistoricalData(
        id,
        contract,
        undefined,
        '600 S',
        BarSizeSetting.MINUTES_ONE,
        WhatToShow.TRADES,
        false,
        2,
        false,
      ),
  },
  {
    name: 'fundamentals',
    ours: ['fundamentals', { symbol: 'AAPL', report_type: 'ReportSnapshot' }],
    theirs: (ib, id) => ib.reqFundamentalData(id, contract, 'ReportSnapshot'),
  },
];

/**
 * Both clients go through this one list in the same order, which is what allows their messages to
 * be paired.
 */
const cases = [...orders, ...requests];
const folder = mkdtempSync(path.join(tmpdir(), 'ib-bytes-'));
let gateway: IbGatewayStandIn;
const sent = new Map<string, { ours: string[]; theirs: string[] }>();

beforeAll(async () => {
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100, 'BRK B': 500 } });
  gateway.answerFundamentals('report');
  // Our client must have finished before the library connects, because the gateway records the
  // messages of all clients in one array.
  await runOurs(cases.map((one) => one.ours));
  // A copy, since the gateway goes on adding to its array while this one is used up from the
  // front.
  const ours = gateway.received.slice();
  const ib = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId });
  ib.on(EventName.error, () => undefined); // The orders exist already.
  const ready = new Promise((resolve) => ib.once(EventName.nextValidId, resolve));
  ib.connect();
  await ready;

  // Latin-1 turns each byte into exactly one character, so equal texts mean equal bytes. The
  // separators become visible in a failure's output.
  const text = ({ bytes }: ReceivedMessage) => bytes.toString('latin1').replaceAll('\0', '|');
  sent.set('the start', { ours: [text(ours.shift()!)], theirs: [text(gateway.received.at(-1)!)] });
  for (const { name, theirs } of cases) {
    const start = gateway.received.length;
    // The library must reuse the id that our client chose. Ours may begin a case with another
    // request, as the changed stop does with `16`, so the next order message is preferred; once
    // none is left, the next message of any kind is taken.
    const named = ours.find(({ fields }) => fields[0] === '3') ?? ours[0]!;
    theirs(ib, idOf(named));
    // The question for the time marks the end of the case: once it is answered, the gateway has
    // received everything sent before it on this connection. The question itself is the last
    // message and is cut off by `slice(start, -1)`.
    const done = new Promise((resolve) => ib.once(EventName.currentTime, resolve));
    ib.reqCurrentTime();
    await done;
    const answer = gateway.received.slice(start, -1).map(text);
    // Takes as many of our messages as the library sent. If ours sent one too many or too few, the
    // following cases shift as well, so the first failing case is the one to look at.
    sent.set(name, { ours: ours.splice(0, answer.length).map(text), theirs: answer });
  }
  // Whatever remains of ours must be the single closing question, so surplus messages at the end
  // fail here.
  sent.set('the question for the time', {
    ours: ours.map(text),
    theirs: [text(gateway.received.at(-1)!)],
  });
  ib.disconnect();
});
afterAll(async () => {
  await gateway.stop();
  rmSync(folder, { recursive: true });
});

/** The id of an order or request. */
function idOf({ fields }: ReceivedMessage): number {
  // These message types have no version field, so the id comes right after the type: `3, 12` gives
  // 12, while `7, 3, 12` has it one place later. For messages without an id the result means
  // nothing, and their cases don't use it.
  const unversioned = ['3', '20', '92', '94'];
  return Number(fields[unversioned.includes(fields[0]!) ? 1 : 2]);
}

function runOurs(calls: Case['ours'][]): Promise<void> {
  return new Promise((resolve, reject) => {
    // The driver gets the temporary folder as its data root, and `afterAll` removes it.
    const child = spawn(python, [driver, '127.0.0.1', `${gateway.port}`, `${clientId}`], {
      env: { ...process.env, QELT_DATA_ROOT: folder },
    });
    let complaints = '';
    child.stderr.on('data', (chunk) => (complaints += chunk));
    child.once('error', reject);
    // `close` comes after the error stream has ended, so `complaints` is complete when it becomes
    // the error's text.
    child.once('close', (code) => (code ? reject(new Error(complaints)) : resolve()));
    child.stdin.end(JSON.stringify(calls));
  });
}

// The first and last titles are stored separately in `beforeAll` and must match the keys used
// there.
test.each(['the start', ...cases.map(({ name }) => name), 'the question for the time'])(
  'both clients send the same bytes for %s',
  (name) => {
    const { ours, theirs } = sent.get(name)!;
    // Two empty lists would be equal, so a case in which nothing was sent must fail here.
    expect(theirs.length).toBeGreaterThan(0);
    expect(ours).toEqual(theirs);
  },
);
