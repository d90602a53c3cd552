/*
 * Checks 1000 generated market days for statements in the model that contradict the day's own
 * figures; a single contradiction fails the property.
 */
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { buildMarketIntelligence } from './market-intelligence';
import { findContradictions } from './fixtures/find-contradictions';
import { marketDay } from './fixtures/market-days';

it('says nothing that the figures of the day deny', () => {
  fc.assert(
    fc.property(marketDay, (day) => {
      const model = buildMarketIntelligence(day.rows, day.overview);
      expect(findContradictions(day, model)).toEqual([]);
    }),
    { numRuns: 1000 },
  );
});
