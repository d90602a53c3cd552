import { afterEach, expect, test, vi } from 'vitest';
import { apiHttp, fetchPositions } from '../../foundation/api';
import { executionApi } from './execution-api';

afterEach(() => vi.restoreAllMocks());

test('an entry sees the position of this moment, not the one that the page has just loaded', async () => {
  const account = { broker: 'simulation', brokerLabel: 'Demo', tradingMode: 'simulation' } as const;
  let position = 0;
  vi.spyOn(apiHttp, 'get').mockImplementation(async () => {
    const positions = [{ symbol: 'BRK.B', position }];
    return { success: true, ...account, positions };
  });
  await fetchPositions();
  position = 10.5;
  expect(await executionApi.readPosition('BRK-B', account)).toBe(10);
});
