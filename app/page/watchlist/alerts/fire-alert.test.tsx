import { afterEach, beforeEach, expect, it, test, vi } from 'vitest';
import { loadCopilotAlerts, type CopilotAlert } from '../../foundation/copilot';
import { makeMatch } from '../../strategy-engine/fixtures/make-match';
import { describeFiring, markAlertFired } from './fire-alert';

const storageKey = 'watchlist_copilot_alerts_v1';
const alert = {
  id: 'a1',
  symbol: 'AAPL',
  title: 'High',
  triggerSummary: 'Above 100.',
  status: 'active',
  createdAt: new Date().toISOString(),
  updatedAt: new Date().toISOString(),
  requiredConditions: [],
  idealConditions: [],
} as unknown as CopilotAlert;
const store = (...alerts: object[]) => localStorage.setItem(storageKey, JSON.stringify(alerts));

beforeEach(() => store(alert, { ...alert, id: 'a2' }));
afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

const fire = (debug: unknown = null) => {
  const match = makeMatch({ price: 101 });
  match.report!.result.debug = debug;
  return markAlertFired('a1', describeFiring(match, alert)!);
};

test.each([
  [{ levels: { entry: 99 } }, { price: 98 }, 99, 'Crossed above VWAP.'],
  [{ price: 101 }, { price: 98 }, 98, 'Crossed above VWAP.'],
  [{ price: 101 }, { price: '98' }, 101, 'Crossed above VWAP.'],
  [
    { price: null, actions: [{ type: 'alert' as const, summary: '{"message":"Now"}' }] },
    null,
    null,
    'Now',
  ],
])('describes match %j with debug %j: %j, %s', (match, debug, firedPrice, firedSummary) => {
  const run = makeMatch(match);
  run.report!.result.debug = debug;
  expect(describeFiring(run, alert)).toMatchObject({ firedPrice, firedSummary });
});

it('marks an active alert as fired, once', () => {
  expect(fire()).toMatchObject({ status: 'fired', firedPrice: 101, acknowledgedAt: null });
  expect(fire()).toBeNull();
  expect(loadCopilotAlerts()).toMatchObject([
    { id: 'a1', status: 'fired', firedSummary: 'Crossed above VWAP.' },
    { id: 'a2', status: 'active' },
  ]);
});

it('expires an overdue alert instead of firing it', () => {
  store({ ...alert, expiresAt: '2026-01-05T05:00:00Z' });
  expect(fire()).toBeNull();
  expect(loadCopilotAlerts()).toMatchObject([{ status: 'expired' }]);
});

it('fires despite debug data that can’t be serialized, or full storage', () => {
  const debug: Record<string, unknown> = {};
  debug['self'] = debug;
  expect(fire(debug)).not.toBeNull();
  expect(loadCopilotAlerts()[0]).toMatchObject({ status: 'fired', firedDetails: { debug: null } });

  store(alert);
  const error = vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError');
  });
  expect(fire()).toMatchObject({ status: 'fired' });
  expect(error).toHaveBeenCalledOnce();
});
