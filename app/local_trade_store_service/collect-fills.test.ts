import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createIbConnectionState } from '../ib-connection/state';
import { collectFills } from './collect-fills';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('stores the fills of short sessions: as soon as IB answers, then each hour', async () => {
  const ib = createIbConnectionState();
  const sync = vi.fn(async () => {
    throw new Error('The activity report is unusable.');
  });
  const count = async (seconds: number) => {
    sync.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    return sync.mock.calls.length;
  };
  let isActive = false;
  collectFills({ ib, store: { syncLocalTradesFromIB: sync }, isActive: () => isActive });
  expect(await count(3600)).toBe(0);

  isActive = true;
  sync.mockImplementationOnce(async () => {
    ib.setError('The Gateway is still starting.');
    throw new Error('Timed out.');
  });
  // The Gateway stays away for five minutes.
  expect(await count(300)).toBe(1);
  ib.clearError();
  expect(await count(10)).toBe(1);
  expect(await count(3590)).toBe(0);
  expect(await count(10)).toBe(1);
});
