import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cachedRequest, type RequestTable } from './cached-request';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['a result', () => Promise.resolve('bars')],
  ['an error', () => Promise.reject(new Error('offline'))],
])('%s is shared while pending, and cached for ttlMs afterwards', async (_title, outcome) => {
  const table: RequestTable<string> = new Map();
  const start = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5_000));
    return outcome();
  });
  const ask = () => cachedRequest(table, 'AAPL', 2_000, start).catch((error: unknown) => error);

  const first = ask();
  await vi.advanceTimersByTimeAsync(4_900);
  const second = ask();
  await vi.advanceTimersByTimeAsync(100);
  await vi.advanceTimersByTimeAsync(1_900);
  expect(await Promise.all([first, second, ask()])).toHaveLength(3);
  expect(start).toHaveBeenCalledTimes(1);

  void ask();
  await vi.advanceTimersByTimeAsync(100);
  expect(table.size).toBe(0);
  void ask();
  await vi.advanceTimersByTimeAsync(0);
  expect(start).toHaveBeenCalledTimes(2);
});
