/** Orders of client strategies, through the page's own code, the assembled server and a broker. */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readBrokerMeta } from '../app/broker/broker-meta';
import { closePosition } from '../app/broker/exits/close-position';
import { readExit } from '../app/broker/exits/route';
import { buildManualOrderRequest } from '../app/broker/manual-order';
import { createProtection } from '../app/broker/protection';
import {
  makeMatch,
  completeDefinition,
  type Match,
} from '../app/page/strategy-engine/fixtures/make-match';
import type { AccountSnapshot, DailyTradesSnapshot } from '../app/shared/broker-records';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import type { ClientStrategyEvaluation } from '../app/shared/strategy-evaluations';
import type {
  StrategyExecutionListReply,
  StrategyExecutionRecord,
} from '../app/shared/strategy-executions';
import { startAlpacaStandIn, type AlpacaStandIn } from '../stand-ins/alpaca';
import { openDemoAccount } from './helpers/simulation-account';
import { startServer, type TestServer } from './helpers/server';

let alpaca: AlpacaStandIn;
let server: TestServer;
/** Replaces the reply to the next order once the broker has received it. */
let loseAnswer: (() => void) | null = null;

/** A proxy between the server and the broker. */
const road = createServer((request, reply) => void forward(request, reply));

async function forward(request: IncomingMessage, reply: ServerResponse): Promise<void> {
  const body = await text(request);
  const { method = 'GET', url = '' } = request;
  const headers = request.headers as Record<string, string>;
  const answer = await fetch(alpaca.url + url, { method, headers, ...(body && { body }) });
  const content = await answer.text();
  if (method === 'POST' && loseAnswer) {
    loseAnswer();
    loseAnswer = null;
  } else reply.writeHead(answer.status, { 'Content-Type': 'application/json' }).end(content);
}

beforeAll(async () => {
  alpaca = await startAlpacaStandIn({ alwaysOpen: true });
  road.listen(0, '127.0.0.1');
  await once(road, 'listening');
  const ALPACA_BASE_URL = `http://127.0.0.1:${(road.address() as AddressInfo).port}`;
  const env = { ...alpaca.environment, ALPACA_BASE_URL, BROKER_PROFILE: 'alpaca' };
  server = await startServer({ env });
  await storeStrategy('active');
});
afterAll(async () => {
  await server.stop();
  road.close();
  road.closeAllConnections();
  await alpaca.stop();
});

/** Changes a strategy like another window or tool, while a page still runs its old copy. */
const storeStrategy = (status: ClientStrategyDocument['status']) =>
  server.call('/api/client-strategies/s1', {
    method: 'PUT',
    body: { ...makeMatch().strategy, status },
  });

const account = {
  broker: 'alpaca',
  brokerLabel: 'Alpaca Paper',
  tradingMode: 'paper',
} as const;
const riskLimits = { maxDailyLoss: 200, maxTradesPerDay: 5, updatedAt: null, source: 'user' };

interface Desk {
  open(): () => void;
  update(inputs: object): void;
  approveRecord(id: string): Promise<void>;
  getView(): {
    records: StrategyExecutionRecord[];
    pendingManualRecords: StrategyExecutionRecord[];
    executionHistoryLoaded: boolean;
  };
}

async function createDesk(api: object, now = Date.now): Promise<Desk> {
  // Imported by path, because page code needs the DOM types that tests lack.
  const file = path.resolve('app/page/strategy-engine/execution/execution-desk.ts');
  const { createExecutionDesk } = (await import(file)) as {
    createExecutionDesk: (api: object, now: () => number) => Desk;
  };
  return createExecutionDesk(api, now);
}

/** The order code of a newly loaded page, connected to the real server. */
async function openPage() {
  const executions = '/api/client-strategy-executions';
  async function call<Reply>(address: string, body?: object): Promise<Reply> {
    const reply = await server.call(address, body && { method: 'POST', body });
    if (reply.status >= 400) throw new Error((reply.body as { error: string }).error);
    return reply.body as Reply;
  }
  const desk = await createDesk({
    loadHistory: async (limit: number) =>
      (await call<StrategyExecutionListReply>(`${executions}?limit=${limit}`)).executions,
    log: (record: object) => call(executions, record).catch(() => undefined),
    announce: (record: object) => call(executions, record),
    submitOrder: (order: object) => call('/api/manual-orders', order),
    postPositionExit: (exit: object) => call('/api/position-exits', exit),
    readPosition: async (symbol: string) => {
      const { positions } = await call<AccountSnapshot>('/api/positions');
      return positions.find((one) => one.symbol === symbol)?.position ?? 0;
    },
    readFills: async () => (await call<DailyTradesSnapshot>('/api/orders/daily-trades')).executions,
  });
  const close = desk.open();
  return {
    ...desk,
    close,
    see: (run: ClientStrategyEvaluation) => desk.update({ runs: [run], riskLimits, fills: [] }),
    last: () => desk.getView().records[0],
  };
}

const matchNow = (match: Match) => makeMatch({ time: new Date().toISOString(), account, ...match });

/** Orders of strategies that the broker has received. */
async function listOrders(): Promise<string[]> {
  const { ALPACA_API_KEY_ID, ALPACA_API_SECRET_KEY } = alpaca.environment;
  const reply = await fetch(`${alpaca.url}/v2/orders?status=all`, {
    headers: {
      'APCA-API-KEY-ID': ALPACA_API_KEY_ID,
      'APCA-API-SECRET-KEY': ALPACA_API_SECRET_KEY,
    },
  });
  const orders = (await reply.json()) as { client_order_id: string }[];
  return orders.map((order) => order.client_order_id).filter((ref) => ref.startsWith('strategy:'));
}

test.each([
  ['live', 'AAPL', 1],
  ['manual', 'MSFT', 2],
] as const)(
  'an order in %s mode is submitted once, even if the server dies before it replies',
  async (executionMode, symbol, orders) => {
    const definition = { ...completeDefinition, executionMode };
    const run = matchNow({ symbol, definition });
    const page = await openPage();
    await expect.poll(() => page.getView().executionHistoryLoaded).toBe(true);
    const isAtBroker = new Promise<void>((resolve) => (loseAnswer = resolve));
    page.see(run);
    const [approval] = page.getView().pendingManualRecords;
    if (approval) void page.approveRecord(approval.id);
    await isAtBroker;
    await server.end('SIGKILL');
    expect(await listOrders()).toHaveLength(orders);
    await expect.poll(page.last).toMatchObject({ status: 'error', symbol });
    await server.restart();

    // The open page has the same match, and a new one evaluates the same bar again.
    page.see({ ...run });
    page.close();
    const newPage = await openPage();
    await expect.poll(() => newPage.getView().executionHistoryLoaded).toBe(true);
    newPage.see({ ...run, lastEvaluatedAt: new Date().toISOString() });
    expect(newPage.getView()).toMatchObject({ records: [], pendingManualRecords: [] });

    // Another window that doesn't know the order is rejected by the server.
    const { id, ...record } = { ...page.last(), status: 'submitting' };
    const body = { ...record, id: `${id}-again` };
    expect(
      await server.call('/api/client-strategy-executions', { method: 'POST', body }),
    ).toMatchObject({ status: 409, body: { error: 'This signal has led to an order already.' } });

    newPage.see(matchNow({ symbol }));
    expect(newPage.last()?.error).toMatch(/^Overlap Guard blocked .* cooling down for \d+s\.$/);
    expect(await listOrders()).toHaveLength(orders);
    newPage.close();
  },
);

test('closing a position cancels the strategy’s orders that would open another', async () => {
  const account = openDemoAccount();
  const { clock, config } = account;
  const openOrders = async () => (await account.getTrades()).openOrders;
  const file = path.join(server.folder, 'exits.json');
  const known = { tradingMode: 'simulation', protection: createProtection({ file }) } as const;
  const desk = await createDesk(
    {
      loadHistory: async () => [],
      log: async () => {},
      announce: async () => {},
      submitOrder: async (order: Record<string, unknown>) => ({
        brokerResponse: await (
          await account.open()
        ).submitOrder(buildManualOrderRequest(order, 0).payload),
      }),
      readPosition: async () => (await account.getPositions()).positions[0]?.position ?? 0,
      readFills: async () => (await account.getTrades()).executions,
      postPositionExit: async (exit: object) =>
        closePosition({ ...(await account.open()), ...known }, readExit(exit, 0), {
          readSignals: () => [],
          countStrategyShares: () => 0,
          logExecution: async () => {},
          now: () => Date.parse(clock.time),
        }),
    },
    () => Date.parse(clock.time),
  );
  const close = desk.open();
  const see = (match: Match) => {
    const run = makeMatch({
      time: clock.time,
      account: readBrokerMeta('simulation', config),
      ...match,
    });
    desk.update({ runs: [run], riskLimits, fills: [] });
  };
  await expect.poll(() => desk.getView().executionHistoryLoaded).toBe(true);
  see({});
  await expect.poll(openOrders).toMatchObject([{ role: 'stop-loss', action: 'SELL' }]);

  clock.time = '2026-03-02T15:02:00.000Z';
  const definition = {
    ...completeDefinition,
    entry: { ...completeDefinition.entry, side: 'close' },
  };
  see({ definition: definition as Match['definition'], position: 10 });
  await expect.poll(async () => (await account.getPositions()).positions).toEqual([]);
  // Below the trigger of the entry's stop-loss, and back above its limit.
  await account.price('AAPL', 90);
  await account.price('AAPL', 100);
  expect((await account.getPositions()).positions).toEqual([]);
  close();
});

test('a paused or deleted strategy submits nothing from any page', async () => {
  const before = await listOrders();
  const page = await openPage();
  await expect.poll(() => page.getView().executionHistoryLoaded).toBe(true);
  for (const [symbol, stop] of [
    ['NVDA', () => storeStrategy('paused')],
    ['TSLA', () => server.call('/api/client-strategies/s1', { method: 'DELETE' })],
  ] as const) {
    await stop();
    page.see(matchNow({ symbol }));
    await expect
      .poll(page.last)
      .toMatchObject({ symbol, error: 'Order not sent. The strategy is paused or deleted.' });
  }
  expect(await listOrders()).toEqual(before);
  page.close();
  await storeStrategy('active');
});

test('reports a damaged log, and blocks every order of a strategy', async () => {
  const before = await listOrders();
  const page = await openPage();
  page.see(
    matchNow({ symbol: 'NVDA', definition: { ...completeDefinition, executionMode: 'manual' } }),
  );
  await expect.poll(() => page.getView().pendingManualRecords).toHaveLength(1);
  writeFileSync(path.join(server.folder, 'data', 'strategy_executions.jsonl'), '\0\0\0');
  expect(await server.call('/api/client-strategy-executions')).toEqual({
    status: 500,
    body: { success: false, error: expect.stringContaining('jsonl is damaged') as string },
  });
  const [{ id }] = page.getView().pendingManualRecords as [StrategyExecutionRecord];
  await page.approveRecord(id);
  expect(page.last()?.error).toMatch(/^Order not sent\. .*jsonl is damaged/);
  page.close();

  const newPage = await openPage();
  newPage.see(matchNow({ symbol: 'TSLA' }));
  await expect.poll(newPage.last).toMatchObject({
    status: 'error',
    error:
      'Pre-Live Safety Center blocked LIVE submission: Strategy execution history is loading, Strategy trade count is loading',
  });
  newPage.close();
  expect(await listOrders()).toEqual(before);
});
