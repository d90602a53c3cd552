/*
 * Checks how large numbers are abbreviated and that filing dates keep their day in any time zone.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { formatFilingDate, formatLargeNumber, formatLargeUsd } from './formatters';

afterEach(() => vi.unstubAllEnvs());

// The 950,000 row shows the difference between the two: only the plain number has a `K` step.
it.each([
  [-3.2e9, '-3.20B', '-$3.20B'],
  [1e12, '1.00T', '$1.00T'],
  [950_000, '950.0K', '$950000.00'],
  [0.5, '0.50', '$0.50'],
  [null, '—', '—'],
  [NaN, '—', '—'],
])('abbreviates %s as a number and in dollars', (value, number, usd) => {
  expect([formatLargeNumber(value), formatLargeUsd(value)]).toEqual([number, usd]);
});

it.each(['America/Los_Angeles', 'Asia/Tokyo'])(
  "doesn't shift a filing's date in the time zone %s",
  (zone) => {
    vi.stubEnv('TZ', zone);
    const options = { month: 'short', day: '2-digit', year: 'numeric' } as const;
    // Month 5 is June, and noon keeps the expected day clear of midnight.
    const expected = new Date(2024, 5, 30, 12).toLocaleDateString(undefined, options);
    expect(['2024-06-30', 'Q2 2024', ''].map((text) => formatFilingDate(text))).toEqual([
      expected,
      'Q2 2024',
      '—',
    ]);
  },
);
