import { expect, test } from 'vitest';
import { makeMatch } from '../fixtures/make-match';
import { listRecords } from './desk-view';
import type { Execution } from './journal';
import { makeRecord } from './records';

test('a strategy that asks on hundreds of symbols at once doesn’t hold up the page', () => {
  const count = 300;
  let reads = 0;
  const executions = Array.from({ length: count }, (_, index): Execution => {
    const run = makeMatch({ symbol: `S${index}` });
    const record = makeRecord(run, {
      symbol: `S${index}`,
      side: 'buy',
      orderType: 'market',
      quantity: 1,
      intent: 'entry',
    });
    return {
      isOwn: true,
      wasTried: false,
      isUnderway: false,
      isSent: false,
      hasCard: false,
      changedAt: index,
      lineCount: 0,
      closed: null,
      get record() {
        reads += 1;
        return record;
      },
    };
  });
  const now = Date.parse(executions[0]!.record.createdAt);
  expect(listRecords(executions, now).pendingManualRecords).toHaveLength(count);
  // Comparing each with each would take some 100,000.
  expect(reads).toBeLessThan(count * 50);
});
