/*
 * Checks that per-share figures and share counts filed before a split are converted, and that
 * later filings and revenue stay as they are.
 */
import { expect, it } from 'vitest';
import type { ResearchFactRow, ResearchSnapshot } from '../../../../shared/research-snapshots';
import { adjustForSplit } from './split';

const fact = (value: number, filed: string) => ({
  latest: { value, filed } as ResearchFactRow,
  previous: null,
});

it('counts in the shares of today what was filed before a split', () => {
  const adjust = (filed: string, ratio: number) => {
    const snapshot = {
      earnings: {},
      fundamentals: {
        latestQuarter: { epsDiluted: fact(5, filed), revenue: fact(100, filed) },
        balanceSheet: { sharesOutstanding: fact(2000, filed) },
      },
    } as unknown as ResearchSnapshot;
    const lastSplit = { date: '2026-06-10', ratio };
    const { fundamentals, earnings } = adjustForSplit(snapshot, {
      lastSplit,
    })!;
    // Both places must hold the same adjusted quarter, or the tabs would show different earnings
    // per share.
    expect(earnings.latestQuarter).toBe(fundamentals!.latestQuarter);
    const { latestQuarter, balanceSheet } = fundamentals!;
    return [latestQuarter.epsDiluted, balanceSheet.sharesOutstanding, latestQuarter.revenue].map(
      ({ latest }) => latest?.value,
    );
  };
  // Ten new shares for one: 5 / 10 = 0.5 per share and 2000 * 10 = 20,000 shares. The next line is
  // a reverse split.
  expect(adjust('2026-05-20', 10)).toEqual([0.5, 20_000, 100]);
  expect(adjust('2026-05-20', 0.1)).toEqual([50, 200, 100]);
  expect(adjust('2026-08-20', 10)).toEqual([5, 2000, 100]);
});
