import { describe, expect, test } from 'vitest';
import { mergeScannerRow, summarizeResearchBars } from './market-figures';
import { buildSymbolPattern } from './news';
import { buildResearchFundamentals } from './sec-facts';

describe('fundamentals', () => {
  const row = (start: string, end: string, val: number, filed = '2025-08-01', form = '10-Q') => ({
    start,
    end,
    val,
    filed,
    form,
    fp: form === '10-K' ? 'FY' : 'Q2',
  });
  const quarter = (year: number, val: number, filed?: string) =>
    row(`${year}-04-01`, `${year}-06-30`, val, filed);
  const balance = (val: number, end = '2025-06-30') => [row('', end, val)];
  const build = (concepts: Record<string, object[]>) => {
    const entries = Object.entries(concepts).map(
      ([name, USD]) => [name, { units: { USD } }] as const,
    );
    return buildResearchFundamentals({ facts: { 'us-gaap': Object.fromEntries(entries) } });
  };

  test('compare the latest quarter with the same one a year before, as last filed', () => {
    const { latestQuarter, annual } = build({
      SalesRevenueNet: [quarter(2024, 70, '2024-08-01')],
      Revenues: [
        quarter(2024, 80),
        row('2025-01-01', '2025-03-31', 90),
        row('2025-01-01', '2025-06-30', 190),
        quarter(2025, 100),
        row('2024-01-01', '2024-12-31', 330, '2025-02-01', '10-K'),
        row('2024-10-01', '2024-12-31', 85, '2025-02-02', '10-K'),
        row('2022-01-01', '2022-12-31', 200, '2025-02-01', '10-K'),
      ],
      NetIncomeLoss: [quarter(2024, -10), quarter(2025, -5)],
      GrossProfit: [quarter(2019, 40)],
    });
    expect(latestQuarter).toMatchObject({
      periodEnd: '2025-06-30',
      revenueChangePct: 25,
      netIncomeChangePct: 50,
      netMarginPct: -5,
      grossMarginPct: null,
    });
    expect(annual).toMatchObject({
      revenue: { latest: { value: 330 }, previous: null },
      revenueChangePct: null,
    });
  });

  test.each([
    [
      {
        LongTermDebtNoncurrent: balance(70),
        LongTermDebt: balance(80),
        LongTermDebtCurrent: balance(10),
      },
      80,
      20,
    ],
    [{ LongTermDebt: balance(80), LongTermDebtCurrent: balance(10) }, 80, 20],
    [{ LongTermDebt: balance(80), ShortTermBorrowings: balance(5) }, 85, 15],
    [
      { LongTermDebt: balance(80), LongTermDebtCurrent: balance(10), DebtCurrent: balance(15) },
      85,
      15,
    ],
    [{ LongTermDebt: balance(80, '2015-06-30') }, null, null],
  ])('count each debt of the balance sheet once (%#)', (debts, totalDebt, netCash) => {
    const { balanceSheet } = build({
      Assets: balance(500),
      CashAndCashEquivalentsAtCarryingValue: balance(100),
      ...debts,
    });
    expect(balanceSheet).toMatchObject({ totalDebt, netCash });
  });
});

describe('market figures', () => {
  const bar = (date: string, close: number) => ({
    date,
    open: close,
    high: close + 15,
    low: close - 10,
    close,
    volume: 10,
  });
  const { summary } = summarizeResearchBars([
    bar('d1', 50),
    { date: 'd2', close: 1 },
    bar('d3', 60),
  ]);

  test('skip a broken bar', () => {
    expect(summary).toMatchObject({
      change: 10,
      changePercent: 20,
      high52Week: 75,
      distanceFromHighPct: -20,
      distanceFromLowPct: 50,
    });
  });

  test.each([
    [200, 10, 200, 'using scanner price'],
    [200, 40, 60, 'keeping historical price'],
    [40, 10, 60, ''],
  ])(
    'with a scanner price of %d from %d minutes ago show %d',
    (price, minutes, lastPrice, warning) => {
      const timestamp = new Date(Date.now() - minutes * 60_000).toISOString();
      const { snapshot, warnings } = mergeScannerRow(
        summary,
        { price, timestamp, sector: 'Energy' },
        1_800_000,
      );
      expect(snapshot).toMatchObject({ lastPrice, high52Week: 75, sector: 'Energy' });
      expect(warnings).toEqual(warning ? [expect.stringContaining(warning)] : []);
    },
  );
});

test.each([
  ['AAPL', "Why aapl's margin grew", true],
  ['AMD', 'Camden expands', false],
  ['BRK.B', 'BRKXB', false],
  ['F', 'Ford (F) recalls trucks', true],
  ['F', 'Ford (NYSE: F) and NYSE:GM', true],
  ['F', 'Shares of NYSE: F fell', true],
  ['F', 'Long $F.', true],
  ['F', 'Long $FB and $f', false],
  ['A', 'Markets: A bad day for a bank', false],
])('%s is mentioned in "%s": %s', (symbol, text, expected) => {
  expect(buildSymbolPattern(symbol).test(text)).toBe(expected);
});
