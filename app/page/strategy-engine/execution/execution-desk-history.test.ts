import { describe, expect, test, vi } from 'vitest';
import type { BrokerExecution } from '../../../shared/broker-records';
import type {
  StrategyExecutionLogEntry,
  StrategyExecutionRecord,
} from '../../../shared/strategy-executions';
import {
  manual,
  openDesk,
  openPage,
  paperAccount,
  riskLimits,
  server,
  settle,
  setUpServerAndClock,
  timeAt,
} from '../fixtures/desk-page';
import { makeMatch, completeDefinition } from '../make-match';
import { createExecutionDesk } from './execution-desk';

setUpServerAndClock();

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
    page.follow({ runs, riskLimits, account: paperAccount, fills: [] });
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

test('an evaluation of a weekly bar leads to one order in a New York day', async () => {
  const page = await openPage();
  const ordersAt = async (time: string) => {
    vi.setSystemTime(time);
    const run = { ...makeMatch({ time }), evaluationKey: 'bar_close|1 week|2026-03-02' };
    page.follow({ runs: [run], riskLimits, account: paperAccount, fills: [] });
    await settle();
    return server.orders.length;
  };
  expect(await ordersAt('2026-03-02T23:00:00.000Z')).toBe(1);
  expect(await ordersAt('2026-03-03T04:59:00.000Z')).toBe(1);
  expect(await ordersAt('2026-03-03T05:01:00.000Z')).toBe(2);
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
    desk.follow({ runs: [makeMatch()], riskLimits, account: paperAccount, fills: [] });
    expect(desk.getView().records).toEqual([]);
    await openDesk(desk);
    expect(server.orders).toHaveLength(1);
  });

  test('is one that holds more of today than can be read', async () => {
    await (await openPage()).see([{}]);
    server.lines.push(...Array<StrategyExecutionLogEntry>(2000).fill(server.lines[0]!));
    expect((await openPage()).getView().executionHistoryLoaded).toBe(false);
  });
});

describe('the day’s P&L', () => {
  const fill = (symbol: string, realizedPnL: number | null, more: object = {}) =>
    ({
      orderRef: `strategy:s1:${symbol}:${timeAt(0)}`,
      action: 'BUY',
      quantity: 10,
      price: 100,
      execTime: timeAt(9),
      realizedPnL,
      ...more,
    }) as BrokerExecution;

  test('counts each trade once, by its logged result or by the broker’s fills', async () => {
    const first = await openPage();
    await first.see([{}, { symbol: 'MSFT' }, { symbol: 'TSLA' }]);
    for (const entry of server.lines) {
      if (entry.symbol !== 'AAPL') continue;
      Object.assign(entry, { pnl: -80, closedAt: timeAt(5), closedStatus: 'closed' });
    }
    const page = await openPage();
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

  test('counts a loss on the day on which the trade closes', async () => {
    await (await openPage()).see([{}, { symbol: 'MSFT' }]);
    for (const entry of server.lines) {
      const outcome =
        entry.symbol === 'MSFT'
          ? { pnl: -30, closedAt: timeAt(5) }
          : { pnl: -80, closedAt: '2026-03-03T14:31:00.000Z' };
      Object.assign(entry, outcome);
    }
    vi.setSystemTime('2026-03-03T15:00:00.000Z');
    const page = await openPage();
    await page.see([]);
    expect(page.getView().strategyDailyPnlToday).toBe(-80);
  });

  const closeAll = {
    ...completeDefinition,
    entry: { enabled: true, side: 'close', quantityMode: 'position_size' } as const,
  };

  test.each([
    // Bought and stopped out today, and sold what had cost 105.
    ['is computed where the broker reports none', 105, -125],
    ['is unknown without the cost of what was sold', null, null],
  ])('%s', async (_, averageCost, expected) => {
    const page = await openPage();
    server.positions = { MSFT: 15 };
    await page.see([{}, { symbol: 'MSFT', position: 15, averageCost, definition: closeAll }]);
    const fills = [
      fill('AAPL', null, { quantity: 4, price: 99 }),
      fill('AAPL', null, { quantity: 6, price: 101.5 }),
      fill('AAPL', null, { action: 'SELL', price: 95.5 }),
      fill('MSFT', null, { action: 'SELL', quantity: 15, price: 100 }),
    ];
    await page.see([], fills);
    expect(page.getView().strategyDailyPnlToday).toBe(expected);
  });

  test('that can’t be known stops entries with a card, and no exit', async () => {
    const page = await openPage();
    server.positions = { F: 100 };
    await page.see([{}, { symbol: 'F', position: 100, definition: closeAll }], null);
    expect(server.orders).toHaveLength(1);
    expect(server.lastOrder).toBe('sell 100');
    expect(page.getView().failedRecords).toMatchObject([
      {
        symbol: 'AAPL',
        error: expect.stringContaining("Today's strategy P&L is unknown") as string,
      },
    ]);
    vi.advanceTimersByTime(1000);
    await page.see([{}]);
    expect(server.orders).toHaveLength(2);
    expect(page.getView().failedRecords).toEqual([]);
  });

  test('is read again before an entry, in case a stop-loss has just filled', async () => {
    const page = await openPage();
    await page.see([{ symbol: 'MSFT' }]);
    server.fills = [fill('MSFT', -200)];
    await page.see([{}]);
    expect(server.orders).toHaveLength(1);
    expect(page.tell()[0]?.[1]).toContain('Max daily loss reached');
  });

  test('counts what another window has sent since', async () => {
    const page = await openPage();
    const sent = ['A', 'B', 'C', 'D', 'E'].map((symbol) => ({ symbol }));
    const other = createExecutionDesk(server.api);
    const close = other.open();
    await settle();
    const runs = sent.map((match) => makeMatch({ ...match, time: timeAt(0) }));
    other.follow({ runs, riskLimits, account: paperAccount, fills: [] });
    await settle();
    await page.see([{ symbol: 'F' }]);
    expect(server.orders).toHaveLength(5);
    expect(page.tell()[0]?.[1]).toContain('Max trades/day reached');
    close();
  });
});
