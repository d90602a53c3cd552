import { StrictMode, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import type { BrokerExecution } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeMatch, wholeDefinition } from '../make-match';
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

let execution: Execution;
let root: Root;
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
  const view = useClientStrategyExecution({ runs, riskLimits, account, fills });
  useEffect(() => {
    onView(view);
  });
  return null;
}

it('makes one order of a match, however often React draws the screen', async () => {
  const calls: string[] = [];
  vi.stubGlobal('fetch', async (address: string, { method, body }: RequestInit) => {
    const { status = '' } = (body ? JSON.parse(body as string) : {}) as { status?: string };
    calls.push([method, new URL(address).pathname.split('/').at(-1), status].join(' ').trim());
    const brokerResponse = { orders: [] };
    return Response.json({
      success: true,
      executions: [],
      orderRef: 'r',
      brokerResponse,
      ...account,
    });
  });
  const time = new Date().toISOString();
  const live = makeMatch({ time });
  const definition = { ...wholeDefinition, executionMode: 'alert' } as const;
  const manual = makeMatch({ time, symbol: 'MSFT', definition });
  root = createRoot(document.createElement('div'));
  const draw = () =>
    flushSync(() =>
      root.render(
        <StrictMode>
          <Screen runs={[{ ...live }, { ...manual }]} onView={(view) => (execution = view)} />
        </StrictMode>,
      ),
    );
  draw();
  draw();
  await expect.poll(() => execution.records[0]?.status).toBe('live_submitted');
  draw();
  expect(execution).toMatchObject({ liveTradesToday: 1, executionHistoryLoaded: true });
  const [approval] = execution.pendingManualRecords;
  await execution.approveRecord(approval!.id);
  await expect.poll(() => execution.pendingManualRecords).toEqual([]);
  expect(execution.records.map(({ symbol, status }) => [symbol, status])).toEqual([
    ['AAPL', 'live_submitted'],
    ['MSFT', 'live_submitted'],
  ]);
  expect(calls.filter((call) => call.startsWith('POST')).sort()).toEqual([
    'POST client-strategy-executions live_submitted',
    'POST client-strategy-executions live_submitted',
    'POST client-strategy-executions pending_manual',
    'POST client-strategy-executions submitting',
    'POST client-strategy-executions submitting',
    'POST manual-orders',
    'POST manual-orders',
  ]);
});
