import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { BrokerExecution, BrokerOrder } from '../../../shared/broker-records';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import { makeMatch, wholeDefinition, type Match } from '../make-match';
import type { ExecutionApi } from './execution-api';
import { createExecutionDesk } from './execution-desk';
import { OUTCOME_UNKNOWN } from './failed-orders';

const riskLimits = {
  maxDailyLoss: 200,
  maxTradesPerDay: 5,
  updatedAt: null,
  source: 'user',
} as const;
const manual: Match = { definition: { ...wholeDefinition, executionMode: 'manual' } };
const start = Date.parse('2026-03-02T15:01:00.000Z');
const timeAt = (seconds: number) => new Date(start + seconds * 1000).toISOString();

/** The server's log and broker, with failures on demand. */
function openServer() {
  const lines: StrategyExecutionLogEntry[] = [];
  const orders: string[] = [];
  const write = (record: StrategyExecutionRecord) =>
    void lines.push({ ...record, serverReceivedAt: new Date().toISOString() });
  const server = {
    lines,
    /** The references of all orders that reached the broker. */
    orders,
    lastOrder: '',
    isLogReadable: true,
    positions: {} as Record<string, number>,
    openOrders: [] as BrokerOrder[],
    answer: (): Promise<object> => Promise.resolve({ message: 'Order routed' }),
  };
  const refuseWhenDamaged = () => {
    if (!server.isLogReadable) throw new Error('The log is damaged.');
  };
  const api: ExecutionApi = {
    async loadHistory() {
      refuseWhenDamaged();
      return lines.toReversed();
    },
    async log(record) {
      if (server.isLogReadable) write(record);
    },
    async announce(record) {
      refuseWhenDamaged();
      write(record);
    },
    async submitOrder({ orderRef, side, quantity }) {
      orders.push(String(orderRef));
      server.lastOrder = `${side} ${quantity}`;
      return { brokerResponse: { orders: [] }, ...(await server.answer()) } as never;
    },
    readPosition: async (symbol) => server.positions[symbol] ?? 0,
    readOpenOrders: async () => server.openOrders,
    // Both exits of an order go when one is taken back, a moment later.
    async cancelOrder() {
      setTimeout(() => (server.openOrders = []), 400);
    },
  };
  return Object.assign(server, { api });
}

let server: ReturnType<typeof openServer>;
let close = () => {};
beforeEach(() => {
  vi.useFakeTimers({ now: start });
  vi.spyOn(console, 'warn').mockReturnValue();
  server = openServer();
});
afterEach(() => {
  close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const settle = () => vi.advanceTimersByTimeAsync(0);

/** A new page. The one before is gone, with all that it knew. */
async function openPage() {
  close();
  const desk = createExecutionDesk(server.api);
  close = desk.open();
  await settle();
  return {
    ...desk,
    /** The engine has evaluated strategies: these match. */
    async see(matches: Match[], fills: BrokerExecution[] = []) {
      const time = new Date().toISOString();
      const runs = matches.map((match) => makeMatch({ time, ...match }));
      desk.follow({ runs, riskLimits, fills });
      await settle();
    },
    tell: () => desk.getView().records.map(({ status, error }) => [status, error]),
  };
}

describe('a live strategy', () => {
  test.each([
    ['failed', () => Promise.reject(new Error('Bad gateway')), ['Bad gateway']],
    ['got no answer', () => new Promise<object>(() => {}), [OUTCOME_UNKNOWN]],
    ['was taken', () => Promise.resolve({}), []],
  ])('whose order %s is reported accordingly on the next visit', async (_, answer, errors) => {
    server.answer = answer;
    await (await openPage()).see([{}]);
    const { failedRecords } = (await openPage()).getView();
    expect(failedRecords.map(({ error }) => error)).toEqual(errors);
  });

  test('sends one order for a match, written down before it goes out', async () => {
    const page = await openPage();
    server.answer = async () => {
      expect(server.lines).toMatchObject([
        { status: 'submitting', evaluationKey: expect.stringContaining('15:01') as string },
      ]);
      return { orderRef: 'r' };
    };
    await page.see([{}]);
    await page.see([{ time: timeAt(0) }]);
    expect(server.orders).toEqual([`strategy:s1:AAPL:${timeAt(0)}`]);
    expect(page.getView()).toMatchObject({
      records: [{ status: 'live_submitted', response: { orderRef: 'r' }, symbol: 'AAPL' }],
      liveTradesToday: 1,
      executionHistoryLoaded: true,
    });
    expect(server.lines.map(({ status }) => status)).toEqual(['submitting', 'live_submitted']);
  });

  test.each([
    [
      'live_submitted',
      'The stop-loss order was refused: No stop today.',
      { orders: [], warnings: ['The stop-loss order was refused: No stop today.'] },
    ],
    [
      'error',
      'Order rejected by broker (status: Inactive)',
      { orders: [{ role: 'parent', status: 'Inactive', filled: 0 }] },
    ],
  ])('tells what the broker has against its order: %s', async (status, error, brokerResponse) => {
    const page = await openPage();
    server.answer = () => Promise.resolve({ brokerResponse });
    await page.see([{}]);
    expect(page.tell()).toEqual([[status, error]]);
    expect(server.lines.at(-1)).toMatchObject({ status, error });
  });

  test('waits a minute after each attempt, and says once that it waits', async () => {
    const page = await openPage();
    let answer = (_: object) => {};
    server.answer = () => new Promise((resolve) => (answer = resolve));
    await page.see([{}]);
    await vi.advanceTimersByTimeAsync(90_000);
    await page.see([{}]);
    expect(page.tell()).toEqual([
      [
        'error',
        'Overlap Guard blocked strategy submission: duplicate strategy order intent is cooling down for 60s.',
      ],
    ]);
    answer({});
    await vi.advanceTimersByTimeAsync(30_000);
    const twice = { ...wholeDefinition, entry: { ...wholeDefinition.entry, quantity: 20 } };
    await page.see([{ definition: twice }]);
    await page.see([{ definition: twice, time: timeAt(121) }]);
    expect(page.tell().slice(0, 2)).toEqual([
      [
        'error',
        'Overlap Guard blocked strategy submission: Bounce on AAPL is locked for 30s after a recent strategy order attempt.',
      ],
      ['live_submitted', null],
    ]);
    await vi.advanceTimersByTimeAsync(30_000);
    await page.see([{}, { symbol: 'MSFT' }]);
    expect(server.orders).toHaveLength(3);
  });

  test('is stopped by the limits, which count what is still on its way', async () => {
    const page = await openPage();
    server.answer = () => Promise.reject(new Error('The broker did not answer.'));
    await page.see(['A', 'B', 'C', 'D', 'E', 'F', 'G'].map((symbol) => ({ symbol })));
    expect(server.orders).toHaveLength(5);
    expect(page.getView().liveTradesToday).toBe(5);
    expect(page.tell()).toContainEqual(['error', 'The broker did not answer.']);
    expect(page.tell()).toContainEqual([
      'error',
      'Pre-Live Safety Center blocked LIVE submission: Max trades/day reached',
    ]);
    await vi.advanceTimersByTimeAsync(24 * 3600 * 1000);
    expect(page.getView().liveTradesToday).toBe(0);
  });

  test.each(['manual_approval', 'paper_order'] as const)(
    'asks for approval for a %s action',
    async (type) => {
      const page = await openPage();
      const payload = { orderPayload: { quantity: 1 } };
      await page.see([{ actions: [{ type, summary: 'Now?', payload }] }]);
      expect(page.getView().pendingManualRecords).toHaveLength(1);
      expect(server.orders).toEqual([]);
    },
  );

  test('opens nothing beside a position that the page hasn’t heard of', async () => {
    const page = await openPage();
    server.positions = { AAPL: 10 };
    await page.see([{}]);
    expect(server.orders).toEqual([]);
    expect(page.tell()).toEqual([['error', 'Order not sent. The position has changed meanwhile.']]);
  });

  test('sends nothing that was held up, and nothing that isn’t written down', async () => {
    const page = await openPage();
    const announce = vi.spyOn(server.api, 'announce');
    announce.mockImplementationOnce(async () => void vi.setSystemTime(Date.now() + 20_000));
    await page.see([{}]);
    announce.mockRejectedValueOnce(new Error('This signal has led to an order already.'));
    await page.see([{ symbol: 'MSFT' }]);
    expect(server.orders).toEqual([]);
    expect(page.tell()).toEqual([
      ['error', 'Order not sent. This signal has led to an order already.'],
      ['error', 'Order not sent. It was held up for too long.'],
    ]);
    expect(page.getView().liveTradesToday).toBe(0);
  });
});

describe('an exit', () => {
  const closeAll = { enabled: true, side: 'close', quantityMode: 'position_size' } as const;
  const leave: Match = { position: 100, definition: { ...wholeDefinition, entry: closeAll } };
  const exits = (['take-profit', 'stop-loss'] as const).map(
    (role, orderId) =>
      ({
        orderId,
        role,
        status: 'Submitted',
        action: 'SELL',
        orderType: 'LMT',
        remaining: 100,
        parentId: 7,
      }) as BrokerOrder,
  );

  test('goes out when the day’s limits keep every entry back', async () => {
    const page = await openPage();
    await page.see(['A', 'B', 'C', 'D', 'E'].map((symbol) => ({ symbol })));
    server.positions = { F: 100 };
    await page.see([{ ...leave, symbol: 'F' }, { symbol: 'G' }]);
    expect(server.orders).toHaveLength(6);
    expect(server.lastOrder).toBe('sell 100');
    expect(page.tell()).toContainEqual([
      'error',
      'Pre-Live Safety Center blocked LIVE submission: Max trades/day reached',
    ]);
  });

  test('goes out at the daily loss limit', async () => {
    const page = await openPage();
    await page.see([{}]);
    const loss = { orderRef: server.orders[0], execTime: timeAt(0), realizedPnL: -200 };
    server.positions = { F: 100 };
    await page.see([{ ...leave, symbol: 'F' }, { symbol: 'G' }], [loss as BrokerExecution]);
    expect(server.orders).toHaveLength(2);
    expect(server.lastOrder).toBe('sell 100');
    expect(page.tell()).toContainEqual([
      'error',
      'Pre-Live Safety Center blocked LIVE submission: Max daily loss reached',
    ]);
  });

  test('goes out however late, once it has cancelled the stop-loss', async () => {
    const page = await openPage();
    server.positions = { AAPL: 100 };
    server.openOrders = exits;
    vi.spyOn(server.api, 'cancelOrder').mockImplementation(async () => {
      server.openOrders = [];
      vi.setSystemTime(Date.now() + 20_000);
    });
    await page.see([{ ...leave, openOrders: exits }]);
    await vi.advanceTimersByTimeAsync(1000);
    expect(server.lastOrder).toBe('sell 100');
    expect(page.tell()).toEqual([['live_submitted', null]]);
  });

  test('with a locked price, which may never fill, cancels no stop-loss', async () => {
    const page = await openPage();
    server.positions = { AAPL: 100 };
    server.openOrders = exits;
    const orderPayload = { quantity: 100, lockCapturedPrice: true, capturedPrice: 100 };
    const actions = [
      { type: 'close_position' as const, summary: 'Out.', payload: { orderPayload } },
    ];
    await page.see([{ ...leave, openOrders: exits, actions }]);
    await vi.advanceTimersByTimeAsync(1000);
    expect(server.openOrders).toEqual(exits);
    expect(server.orders).toEqual([]);
    expect(page.tell()).toEqual([
      ['error', expect.stringMatching(/^Order not sent\. Other orders at the broker close/)],
    ]);
  });

  test('takes the place of the exits that wait at the broker, or leaves them alone', async () => {
    const page = await openPage();
    server.positions = { AAPL: 100 };
    server.openOrders = exits;
    const half = {
      ...wholeDefinition,
      entry: { ...closeAll, quantityMode: undefined, quantity: 50 },
    };
    await page.see([{ ...leave, openOrders: exits, definition: half }]);
    expect(page.tell()).toEqual([
      ['error', expect.stringMatching(/^Order not sent\. Other orders at the broker close/)],
    ]);
    expect(server.orders).toEqual([]);

    await vi.advanceTimersByTimeAsync(1000);
    await page.see([{ ...leave, openOrders: exits }]);
    expect(server.orders).toEqual([]);
    await vi.advanceTimersByTimeAsync(500);
    expect(server.openOrders).toEqual([]);
    expect(server.lastOrder).toBe('sell 100');
    expect(page.tell()[0]).toEqual(['live_submitted', null]);
  });

  test.each([
    ['PendingCancel', 'live_submitted', null],
    [
      'Submitted',
      'error',
      'Order not sent. The exits that wait at the broker could not be taken back. ' +
        'Check your position: its take-profit and stop-loss at the broker may be gone.',
    ],
  ])('waits 5 seconds for exits that stay %s', async (status, outcome, error) => {
    const page = await openPage();
    server.positions = { AAPL: 100 };
    server.openOrders = exits;
    vi.spyOn(server.api, 'cancelOrder').mockImplementation(async () => {
      server.openOrders = exits.map((order) => ({ ...order, status }));
    });
    await page.see([{ ...leave, openOrders: exits }]);
    await vi.advanceTimersByTimeAsync(4_500);
    expect(page.tell()).toEqual([]);
    await vi.advanceTimersByTimeAsync(600);
    expect(page.tell()).toEqual([[outcome, error]]);
  });

  test.each([
    ['less is held by now', 30, 'sell 30', null],
    ['nothing is held any more', 0, '', 'Order not sent. There is no position to close any more.'],
    [
      'it has been turned around',
      -5,
      '',
      'Order not sent. There is no position to close any more.',
    ],
  ])('that is approved when %s', async (_, position, order, error) => {
    const page = await openPage();
    const definition = { ...leave.definition, executionMode: 'manual' } as const;
    await page.see([{ ...leave, definition }]);
    server.positions = { AAPL: position };
    await page.approveRecord(page.getView().pendingManualRecords[0]!.id);
    expect(server.lastOrder).toBe(order);
    expect(page.tell()).toEqual([[error ? 'error' : 'live_submitted', error]]);
  });
});

describe('after the page was loaded anew', () => {
  test('an evaluation that has led to a record leads to no other', async () => {
    await (await openPage()).see([{}, { ...manual, symbol: 'MSFT' }]);
    vi.advanceTimersByTime(1000);
    const page = await openPage();
    // The engine evaluates the same bars again, a moment later.
    const runs = ['AAPL', 'MSFT'].map((symbol) => ({
      ...makeMatch({ symbol, time: timeAt(0) }),
      lastEvaluatedAt: timeAt(1),
    }));
    page.follow({ runs, riskLimits, fills: [] });
    await settle();
    expect(server.orders).toHaveLength(1);
    expect(page.getView()).toMatchObject({
      records: [{ symbol: 'MSFT' }],
      pendingManualRecords: [{ symbol: 'MSFT', status: 'pending_manual' }],
      liveTradesToday: 1,
    });
  });

  test('an approval whose order went out stays away, and its strategy keeps waiting', async () => {
    const first = await openPage();
    await first.see([manual]);
    const [{ id }] = first.getView().pendingManualRecords as [StrategyExecutionRecord];
    // The page is gone before the answer comes.
    server.answer = () => new Promise(() => {});
    void first.approveRecord(id);
    await settle();
    expect(first.tell()).toEqual([['submitting', null]]);

    await vi.advanceTimersByTimeAsync(20_000);
    const page = await openPage();
    expect(page.getView()).toMatchObject({ pendingManualRecords: [], liveTradesToday: 1 });
    await page.see([{}]);
    expect(page.tell()[0]?.[1]).toContain('cooling down for 40s');
    expect(server.orders).toHaveLength(1);
  });

  test('only the approvals of today that nobody has decided come back', async () => {
    const first = await openPage();
    const symbols = ['KEPT', 'REJECTED', 'HANDLED', 'FAILED'];
    await first.see(symbols.map((symbol) => ({ ...manual, symbol })));
    const idOf = (symbol: string) => `s1:${symbol}:${timeAt(0)}`;
    first.rejectRecord(idOf('REJECTED'));
    first.consumePreparedRecord(idOf('HANDLED'));
    server.answer = () => Promise.reject(new Error('no'));
    await first.approveRecord(idOf('FAILED'));
    // A late line doesn't open a decided approval again.
    server.lines.push(server.lines.find(({ symbol }) => symbol === 'REJECTED')!);

    const waiting = async () =>
      (await openPage()).getView().pendingManualRecords.map(({ symbol }) => symbol);
    expect(await waiting()).toEqual(['KEPT']);
    vi.setSystemTime('2026-03-03T05:01:00.000Z');
    expect(await waiting()).toEqual([]);
  });
});

describe('an approval', () => {
  test('is asked for once for each strategy, symbol and intent', async () => {
    const page = await openPage();
    await page.see([manual]);
    vi.advanceTimersByTime(60_000);
    const more = { ...manual.definition, entry: { ...wholeDefinition.entry, quantity: 50 } };
    await page.see([{ definition: more }]);
    expect(page.getView().pendingManualRecords).toMatchObject([{ payload: { quantity: 10 } }]);
    expect(server.lines).toHaveLength(1);
  });

  test('sends its order once, however often it is clicked', async () => {
    const page = await openPage();
    await page.see([manual]);
    const [{ id }] = page.getView().pendingManualRecords as [StrategyExecutionRecord];
    await Promise.all([page.approveRecord(id), page.approveRecord(id)]);
    await page.approveRecord(id);
    page.rejectRecord(id);
    expect(server.orders).toHaveLength(1);
    expect(page.tell()).toEqual([['live_submitted', null]]);
    expect(server.lines.map(({ status }) => status)).toEqual([
      'pending_manual',
      'submitting',
      'live_submitted',
    ]);
  });

  test.each(['approveRecord', 'rejectRecord'] as const)(
    'asks no more for a minute after %s, though it goes on matching',
    async (decide) => {
      const page = await openPage();
      await page.see([manual]);
      await page[decide](page.getView().pendingManualRecords[0]!.id);
      await vi.advanceTimersByTimeAsync(59_000);
      await page.see([manual]);
      expect(page.getView().pendingManualRecords).toEqual([]);
      // What closes the position never waits for that.
      await vi.advanceTimersByTimeAsync(500);
      const entry = { enabled: true, side: 'close', quantity: 10 } as const;
      const definition = { ...manual.definition, entry };
      await page.see([{ definition, position: 10 }]);
      expect(page.getView().pendingManualRecords).toMatchObject([{ payload: { side: 'sell' } }]);
      await vi.advanceTimersByTimeAsync(500);
      await page.see([manual]);
      expect(page.getView().pendingManualRecords).toHaveLength(2);
    },
  );

  test('of yesterday is never sent, even if clicked before the expiry timer has run', async () => {
    const page = await openPage();
    await page.see([manual]);
    vi.setSystemTime('2026-03-03T14:30:00.000Z');
    await page.approveRecord(page.getView().pendingManualRecords[0]!.id);
    expect(server.orders).toEqual([]);
    expect(page.tell()).toEqual([['expired', expect.any(String)]]);
  });

  test('ends with the trading day', async () => {
    const page = await openPage();
    vi.setSystemTime('2026-03-03T04:59:30.000Z');
    await page.see([manual]);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(page.getView().pendingManualRecords).toEqual([]);
    expect(page.tell()).toEqual([
      ['expired', 'Manual strategy signal expired at the end of the trading session.'],
    ]);
  });
});

describe('a log that can’t be read', () => {
  test('stops live orders until it can, and none is sent later', async () => {
    server.isLogReadable = false;
    const page = await openPage();
    expect(page.getView().executionHistoryLoaded).toBe(false);
    await page.see([{}]);
    expect(page.tell()).toEqual([
      [
        'error',
        'Pre-Live Safety Center blocked LIVE submission: Strategy execution history is loading, Strategy trade count is loading',
      ],
    ]);
    server.isLogReadable = true;
    await vi.advanceTimersByTimeAsync(30_000);
    expect(page.getView().executionHistoryLoaded).toBe(true);
    await page.see([{ time: timeAt(0) }]);
    expect(server.orders).toEqual([]);
    await page.see([{}]);
    expect(server.orders).toHaveLength(1);
  });

  test('holds a match back while it is being read', async () => {
    const desk = createExecutionDesk(server.api);
    desk.follow({ runs: [makeMatch()], riskLimits, fills: [] });
    expect(desk.getView().records).toEqual([]);
    close = desk.open();
    await settle();
    expect(server.orders).toHaveLength(1);
  });

  test('is one that holds more of today than can be read', async () => {
    await (await openPage()).see([{}]);
    server.lines.push(...Array<StrategyExecutionLogEntry>(2000).fill(server.lines[0]!));
    expect((await openPage()).getView().executionHistoryLoaded).toBe(false);
  });
});

test('the day’s loss counts each trade once, by its told result or by the broker’s fills', async () => {
  const first = await openPage();
  await first.see([{}, { symbol: 'MSFT' }, { symbol: 'TSLA' }]);
  for (const entry of server.lines) {
    if (entry.symbol !== 'AAPL') continue;
    Object.assign(entry, { pnl: -80, closedAt: timeAt(5), closedStatus: 'closed' });
  }
  const page = await openPage();
  const fill = (symbol: string, realizedPnL: number | null, more: object = {}) =>
    ({
      orderRef: `strategy:s1:${symbol}:${timeAt(0)}`,
      execTime: timeAt(9),
      realizedPnL,
      ...more,
    }) as BrokerExecution;
  const fills = [
    fill('AAPL', -80),
    fill('MSFT', -30),
    fill('MSFT', null),
    fill('TSLA', -95, { orderRef: `strategy:s1:TSLA:${timeAt(0)}-SL` }),
    fill('TSLA', -500, { execTime: '2026-02-27T15:00:00Z' }),
    fill('NVDA', -500),
  ];
  await page.see([{ symbol: 'AMD' }], fills);
  expect(page.getView().strategyDailyPnlToday).toBe(-205);
  expect(page.tell()).toEqual([
    ['error', 'Pre-Live Safety Center blocked LIVE submission: Max daily loss reached'],
  ]);
});
