/*
 * Checks which figures and which single warning are read from a fundamentals reply.
 */
import { expect, it } from 'vitest';
import type { IbFundamentalsReply } from '../../../../shared/ib-fundamentals';
import { readAugmentation } from './augmentation';

/**
 * The double space checks that the pattern accepts any run of whitespace.
 */
const routine = [
  'Empty ReportSnapshot  response',
  'IB fundamentals were unavailable; valuation fields loaded from yfinance.',
];

// A beta of 0 counts as a figure, while an analyst target alone doesn't. In the third row the
// stored warning wins over the note 'Other'.
it.each<[Partial<IbFundamentalsReply>, boolean, string | null]>([
  [{ beta: 0, notes: routine }, true, null],
  [{ beta: 1, notes: [...routine, 'Yahoo timed out'] }, true, 'Yahoo timed out'],
  [
    { beta: 1, warning: 'Offline', fetchedAt: '2026-03-02T15:00:00Z', notes: ['Other'] },
    true,
    'Valuation figures of Mar 02, 2026: Offline',
  ],
  [{ analystTargetMedian: 5, notes: routine }, false, 'Supplemental valuation data unavailable.'],
  [{ success: false, beta: 1, error: 'Unknown symbol' }, false, 'Unknown symbol'],
  [{ success: false }, false, 'IB fundamentals unavailable.'],
])('extracts figures and warning from the reply %j', (fields, hasFigures, warning) => {
  // The row's fields come last, so that they can override `success`.
  const read = readAugmentation({ success: true, ...fields } as IbFundamentalsReply);
  expect([read.augmentation !== null, read.augmentationWarning]).toEqual([hasFigures, warning]);
});
