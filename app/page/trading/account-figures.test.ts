/*
 * Checks that computeAccountFigures treats a position of unknown cost differently in the net value
 * and in the open result.
 */
import { expect, it } from 'vitest';
import type { AccountReply } from '../../shared/broker-records';
import { normalizePositionsResponse } from '../foundation/api';
import { computeAccountFigures } from './account-figures';

it('moves the value with all prices, but the open result only where the cost is known', () => {
  const account = normalizePositionsResponse({
    success: true,
    positions: [
      { symbol: 'AAPL', position: 10, marketPrice: 100, unrealizedPnL: 50 },
      { symbol: 'ACME', position: 10, marketPrice: 100, unrealizedPnL: null },
    ],
    netLiquidation: 2000,
    unrealizedPnL: 50,
  } as AccountReply);
  // AAPL gains 10 × 1 and ACME 10 × 3, so the value rises by 40, but the open result just by
  // AAPL's 10.
  const figures = computeAccountFigures(account, { AAPL: 101, ACME: 103 });
  expect(figures).toMatchObject({ netLiquidation: 2040, unrealizedPnL: 60 });
});
