import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createHttpApplication, parseJsonBodies } from '../../platform/http-application';
import { AppError } from '../../shared/errors';
import type { StrategyExecutionRecord } from '../../shared/strategy-executions';
import { broker, now, openRouter, setUpBroker } from './fixtures/exit-broker';
import { registerPositionExitRoute } from './route';

setUpBroker();

const exit = { symbol: 'ETH-USD', side: 'sell', orderType: 'market', quantity: 6 };

/** Asks for a strategy's exit, and ends the page while the broker works on it. Returns the log. */
async function leaveDuring(answer: () => void, changes: Partial<StrategyExecutionRecord> = {}) {
  const page = new AbortController();
  const lines: StrategyExecutionRecord[] = [];
  const { application } = createHttpApplication();
  application.use(parseJsonBodies(), (_request, reply, next) => {
    broker.onSubmit = async () => {
      page.abort();
      await once(reply, 'close');
      answer();
    };
    next();
  });
  registerPositionExitRoute(application, {
    router: openRouter(),
    push: { schedule: () => undefined, handleIbEvent: () => undefined },
    readSignals: () => [],
    countStrategyShares: () => broker.position,
    logExecution: async (record) => void lines.push(record),
    now,
  });
  const server = application.listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const execution = { strategyId: 'dip', symbol: 'ETH-USD', payload: exit, ...changes };
  const account = { broker: 'simulation', tradingMode: 'simulation' };
  const { port } = server.address() as AddressInfo;
  const request = fetch(`http://127.0.0.1:${port}/api/position-exits`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...exit, account, execution }),
    signal: page.signal,
  });
  await expect(request).rejects.toThrow();
  await vi.waitFor(() => expect(lines).toHaveLength(2));
  return lines;
}

const refuse = (outcome: 'notSent' | 'refused') => () => {
  throw new AppError('Halted.', { outcome });
};

test.each([
  ['sent', () => undefined, {}, { status: 'live_submitted', error: null }],
  ['refused', refuse('refused'), {}, { outcome: 'refused', isRetried: false, isWithdrawn: true }],
  ['held up', refuse('notSent'), {}, { status: 'error', isRetried: true, isWithdrawn: true }],
  [
    'held up after its approval',
    refuse('notSent'),
    { isApproved: true },
    { status: 'pending_manual', isWithdrawn: true },
  ],
])('the next page learns that an exit was %s', async (_, answer, changes, outcome) => {
  broker.openOrders = [];
  const lines = await leaveDuring(answer, changes);
  expect(lines).toMatchObject([{ status: 'submitting' }, { strategyId: 'dip', ...outcome }]);
});
