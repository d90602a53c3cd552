/*
 * Checks how stored risk limits are read and how changes reach subscribers. Both go through the
 * browser's localStorage and window events, so the key and event name here must equal those of the
 * store.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { readPreLiveRiskLimits, subscribePreLiveRiskLimits } from './risk-limits';

const limitsKey = 'pre_live_risk_limits_v1';

beforeEach(() => {
  // Unreadable limits are logged as errors, which would clutter the test output.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

describe('the risk limits of automatic trading', () => {
  const blocked = { maxDailyLoss: null, maxTradesPerDay: null, updatedAt: null, source: 'user' };
  // A numeric text is accepted and trade counts are cut to whole numbers, but not below 1: 2.7
  // becomes 2 and 0.5 becomes 1.
  it.each<[string, object]>([
    ['', { maxDailyLoss: 200, maxTradesPerDay: 5, updatedAt: null, source: 'default' }],
    [
      '{"maxDailyLoss":"150","maxTradesPerDay":2.7}',
      { ...blocked, maxDailyLoss: 150, maxTradesPerDay: 2 },
    ],
    ['{"maxDailyLoss":-1,"maxTradesPerDay":0.5}', { ...blocked, maxTradesPerDay: 1 }],
    ['{"half":', blocked],
    ['[]', blocked],
  ])('are read from the stored text "%s"', (stored, limits) => {
    localStorage.setItem(limitsKey, stored);
    expect(readPreLiveRiskLimits()).toEqual(limits);
  });

  it('notify subscribers of changes', () => {
    const onChange = vi.fn();
    const stop = subscribePreLiveRiskLimits(onChange);
    window.dispatchEvent(new Event('pre-live-risk-limits-change'));
    stop();
    expect(onChange).toHaveBeenCalledTimes(1);
  });
});
