import { StrictMode, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeMatch, completeDefinition } from '../fixtures/make-match';
import { useClientStrategyExecution } from './use-client-strategy-execution';

type Execution = ReturnType<typeof useClientStrategyExecution>;

const riskLimits = {
  maxDailyLoss: 200,
  maxTradesPerDay: 5,
  updatedAt: null,
  source: 'user',
} as const;

const account = { broker: 'ib', brokerLabel: 'IB', tradingMode: 'paper' } as const;
const fills: BrokerExecution[] = [];

/** The server's reply to every request; null while it is away. */
let reply: object | null;
const posts: string[] = [];

let execution: Execution;
let root: Root;
beforeEach(() => {
  const brokerResponse = { orders: [] };
  reply = { success: true, executions: [], orderRef: 'r', brokerResponse, ...account };
  posts.length = 0;
  // The previous page may have ended before its last records were logged.
  localStorage.clear();
  vi.stubGlobal('fetch', async (address: string, { method, body }: RequestInit) => {
    const { status, side, quantity } = JSON.parse((body as string) ?? '{}') as Partial<
      Record<'status' | 'side' | 'quantity', string>
    >;
    const name = new URL(address).pathname.split('/').at(-1);
    if (method === 'POST') posts.push([name, status, side, quantity].filter(Boolean).join(' '));
    if (!reply) throw new TypeError('Failed to fetch');
    return Response.json(reply);
  });
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  root.unmount();
  vi.unstubAllGlobals();
});

function Screen({
  runs,
  onView,
}: {
  runs: ClientStrategyEvaluation[];
  onView: (view: Execution) => void;
}) {
  const view = useClientStrategyExecution({ runs, riskLimits, fills });
  useEffect(() => {
    onView(view);
  });
  return null;
}

const draw = (...runs: ClientStrategyEvaluation[]) =>
  flushSync(() =>
    root.render(
      <StrictMode>
        <Screen runs={runs.map((run) => ({ ...run }))} onView={(view) => (execution = view)} />
      </StrictMode>,
    ),
  );

it('sends one order per match, however often React renders', async () => {
  const time = new Date().toISOString();
  const live = makeMatch({ time });
  const definition = { ...completeDefinition, executionMode: 'alert' } as const;
  const manual = makeMatch({ time, symbol: 'MSFT', definition });
  draw(live, manual);
  draw(live, manual);
  await expect.poll(() => execution.records[0]?.status).toBe('live_submitted');
  draw(live, manual);
  expect(execution).toMatchObject({ liveTradesToday: 1, executionHistoryLoaded: true });
  const [approval] = execution.pendingManualRecords;
  await execution.approveRecord(approval!.id);
  await expect.poll(() => execution.pendingManualRecords).toEqual([]);
  expect(execution.records.map(({ symbol, status }) => [symbol, status])).toEqual([
    ['AAPL', 'live_submitted'],
    ['MSFT', 'live_submitted'],
  ]);
  expect(posts.sort()).toEqual([
    'client-strategy-executions live_submitted',
    'client-strategy-executions live_submitted',
    'client-strategy-executions pending_manual',
    'client-strategy-executions submitting',
    'client-strategy-executions submitting',
    'manual-orders buy 10',
    'manual-orders buy 10',
  ]);
});

it('closes a position in one request, and reports how much the server has closed', async () => {
  // A take-profit sold 60 shares in the meantime.
  const order = { summary: { quantity: 40 }, brokerResponse: { orders: [] } };
  reply = { ...reply, outcome: 'sent', order };
  const entry = { enabled: true, side: 'close', quantityMode: 'position_size' } as const;
  const definition = { ...completeDefinition, entry };
  draw(makeMatch({ time: new Date().toISOString(), position: 100, definition }));
  await expect.poll(() => execution.records[0]?.status).toBe('live_submitted');
  expect(execution.records[0]?.payload.quantity).toBe(40);
  expect(posts).toEqual(['position-exits sell 100', 'client-strategy-executions live_submitted']);
});

it('remembers over a reload what the server couldn’t log', async () => {
  const time = new Date().toISOString();
  const definition = { ...completeDefinition, executionMode: 'manual' } as const;
  const online = reply;
  reply = null;
  draw(makeMatch({ time, definition }));
  await expect.poll(() => execution.pendingManualRecords).toHaveLength(1);
  root.unmount();
  [reply, posts.length] = [online, 0];
  root = createRoot(document.createElement('div'));
  draw();
  await expect.poll(() => posts).toContain('client-strategy-executions pending_manual');
});
