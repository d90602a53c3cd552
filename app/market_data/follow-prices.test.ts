import { expect, test, vi } from 'vitest';
import { createPriceFollower } from './follow-prices';
import type { InternalLiveBarSubscription } from './stream-manager';

test('follows a symbol again once its prices have ended, and no longer than it is asked to', () => {
  const stream = { isActive: vi.fn(() => true), unsubscribe: vi.fn() };
  const subscribeInternalLiveBars = vi.fn(() => stream as unknown as InternalLiveBarSubscription);
  const follow = createPriceFollower({ subscribeInternalLiveBars });
  const symbols = new Set(['AAPL']);
  follow(symbols);
  follow(symbols);
  expect(subscribeInternalLiveBars).toHaveBeenCalledOnce();
  stream.isActive.mockReturnValueOnce(false);
  follow(symbols);
  expect(subscribeInternalLiveBars).toHaveBeenCalledTimes(2);
  follow(new Set());
  expect(stream.unsubscribe).toHaveBeenCalledTimes(2);
});
