/*
 * Checks the figures and matches behind a research snapshot: growth, margins and debt from SEC
 * facts, prices from daily bars, symbols in news texts and the filing behind the latest quarter.
 * Small builders create the SEC rows and the bars, so a test states little more than what matters
 * to it. Many inputs contain decoys, such as a half-year total that ends on the same day as the
 * quarter, and choosing one would change the expected number. The expected figures can be
 * recalculated by hand from the inputs.
 */
import { describe, expect, test } from 'vitest';
import type { ResearchFiling, ResearchFundamentals } from '../shared/research-snapshots';
import { mergeScannerRow, summarizeResearchBars } from './market-figures';
import { buildSymbolPattern } from './news';
import { buildResearchFundamentals } from './sec-facts';
import { findResultsFiling } from './snapshot';

describe('fundamentals', () => {
  // The fiscal period follows from the form alone, so every 10-Q row says Q2, even one for January
  // to March. Only the dates tell such periods apart.
  const row = (start: string, end: string, val: number, filed = '2025-08-01', form = '10-Q') => ({
    start,
    end,
    val,
    filed,
    form,
    fp: form === '10-K' ? 'FY' : 'Q2',
  });
  // An undefined filing date falls back to the default of row.
  const quarter = (year: number, val: number, filed?: string) =>
    row(`${year}-04-01`, `${year}-06-30`, val, filed);
  // An amount on a single day has no period, hence the empty start.
  const balance = (val: number, end = '2025-06-30') => [row('', end, val)];
  // Wraps the rows of each concept in the nesting of the SEC's company facts, with US dollars as
  // the unit.
  const build = (concepts: Record<string, object[]>) => {
    const entries = Object.entries(concepts).map(
      ([name, USD]) => [name, { units: { USD } }] as const,
    );
    return buildResearchFundamentals({ facts: { 'us-gaap': Object.fromEntries(entries) } });
  };

  test('compare the latest quarter with the same one a year before, using the latest filings', () => {
    // The quarter of 2024 appears as 70 and, in a later filing, as 80. The half-year 190 and the
    // three-month 85 from a 10-K are there to be mistaken for a quarter and for a year.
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
    // Revenue grows from 80 to 100, or 25%; from 70 it would be about 43%. A loss that shrinks
    // from 10 to 5 counts as a gain of 50%, so the change is divided by the absolute earlier
    // value. The gross profit of 2019 is too old to use.
    expect(latestQuarter).toMatchObject({
      periodEnd: '2025-06-30',
      revenueChangePct: 25,
      netIncomeChangePct: 50,
      netMarginPct: -5,
      grossProfit: { latest: null },
      grossMarginPct: null,
    });
    // The year before 2024 is absent, and 2022 must not take its place.
    expect(annual).toMatchObject({
      revenue: { latest: { value: 330 }, previous: null },
      revenueChangePct: null,
    });
  });

  const sales = 'RevenueFromContractWithCustomerExcludingAssessedTax';
  // Three months reported in a 10-K, so its fiscal period is FY although it is a quarter.
  const fourthQuarter = row('2025-07-01', '2025-09-30', 60, '2025-11-01', '10-K');

  // The last two columns are the expected revenue and net income. NetIncomeLoss wins over
  // ProfitLoss when both exist: 8, not 9. In the last row the quarter to September is the latest,
  // so the income of 8 from the June quarter must not be shown beside its revenue of 60.
  test.each([
    ['the total, not a part of it', { Revenues: [100], [sales]: [55] }, 100, null],
    ['a bank', { RevenuesNetOfInterestExpense: [90], [sales]: [30] }, 90, null],
    [
      "a bank's fees alone",
      { NoninterestIncome: [40], [sales]: [30], NetIncomeLoss: [28] },
      null,
      28,
    ],
    ['a new concept', { Revenues: [quarter(2018, 40)], [sales]: [55] }, 55, null],
    ['no revenue since 2018', { Revenues: [quarter(2018, 40)], NetIncomeLoss: [7] }, null, 7],
    ['income with minorities', { Revenues: [100], ProfitLoss: [9] }, 100, 9],
    ['both incomes', { ProfitLoss: [9], NetIncomeLoss: [8] }, null, 8],
    ['a fourth quarter', { Revenues: [100, fourthQuarter], NetIncomeLoss: [8] }, 60, null],
  ])(
    'select revenue and net income of the latest quarter: %s',
    (_, concepts, revenue, netIncome) => {
      // A bare number stands for the quarter from April to June 2025; complete rows pass through
      // unchanged.
      const rows = Object.entries(concepts).map(([concept, values]) => [
        concept,
        values.map((value) => (typeof value === 'number' ? quarter(2025, value) : value)),
      ]);
      const { latestQuarter } = build(Object.fromEntries(rows) as Record<string, object[]>);
      expect(latestQuarter.revenue.latest?.value ?? null).toBe(revenue);
      expect(latestQuarter.netIncome.latest?.value ?? null).toBe(netIncome);
    },
  );

  // Growth is 60 against 50, or 20%. Against the 100 of the other concept it would be a fall of
  // 40%.
  test('compute growth within one concept when a company switches to another', () => {
    const { latestQuarter } = build({
      Revenues: [quarter(2024, 100)],
      [sales]: [quarter(2024, 50), quarter(2025, 60)],
    });
    expect(latestQuarter.revenueChangePct).toBe(20);
  });

  test('have no latest quarter when a company no longer reports quarterly', () => {
    // The balance of June 2025 shows that the company still reports, which makes the quarter of
    // 2014 outdated.
    const { latestQuarter } = build({ Revenues: [quarter(2014, 40)], Assets: balance(500) });
    expect(latestQuarter).toMatchObject({ periodEnd: null, revenue: { latest: null } });
  });

  const withLeases = 'LongTermDebtAndCapitalLeaseObligations';

  // LongTermDebt already contains its current part, so 80 with a current 10 stays 80. DebtCurrent
  // contains that part too: of 15, only the other 5 are added, giving 85. Equal current amounts of
  // 9 and 9 count once, so 23 becomes 32. Current debt alone gives no total, rather than one that
  // is too low.
  test.each([
    [{ LongTermDebtNoncurrent: 70, LongTermDebt: 80, LongTermDebtCurrent: 10 }, 80],
    [{ [withLeases]: 65, DebtCurrent: 7, LongTermDebtCurrent: 5 }, 72],
    [{ [withLeases]: 65, [`${withLeases}Current`]: 7, ShortTermBorrowings: 3 }, 75],
    [{ LongTermDebtNoncurrent: 23, ShortTermBorrowings: 9, LongTermDebtCurrent: 9 }, 32],
    [{ [`${withLeases}IncludingCurrentMaturities`]: 449 }, 449],
    [{ LongTermDebt: 80, LongTermDebtCurrent: 10 }, 80],
    [{ LongTermDebt: 80, ShortTermBorrowings: 5 }, 85],
    [{ LongTermDebt: 80, LongTermDebtCurrent: 10, DebtCurrent: 15 }, 85],
    [{ LongTermDebt: 54, DebtCurrent: 20 }, 74],
    [{ DebtCurrent: 15 }, null],
  ])('count each debt of the balance sheet only once: %j', (debts, totalDebt) => {
    const amounts = Object.entries(debts).map(([concept, value]) => [concept, balance(value)]);
    const { balanceSheet } = build({
      Assets: balance(500),
      CashAndCashEquivalentsAtCarryingValue: balance(100),
      ...(Object.fromEntries(amounts) as Record<string, object[]>),
    });
    // Unknown debt must leave net cash unknown too, not equal to the cash of 100.
    const netCash = totalDebt === null ? null : 100 - totalDebt;
    expect(balanceSheet).toMatchObject({ totalDebt, netCash });
  });

  // The assets are ten years newer than the equity and the debt, which must not appear beside them
  // as current.
  test('omit outdated values from the balance sheet', () => {
    const { balanceSheet } = build({
      Assets: balance(500),
      StockholdersEquity: balance(90, '2015-06-30'),
      LongTermDebt: balance(80, '2015-06-30'),
    });
    expect(balanceSheet).toMatchObject({ equity: { latest: null }, totalDebt: null });
  });

  test('compare years in the currency in which a company reports', () => {
    // A fiscal year from April to March, filed in the following July.
    const year = (year: number, val: number) =>
      row(`${year}-04-01`, `${year + 1}-03-31`, val, `${year + 1}-07-01`, '10-K');
    const { annual } = buildResearchFundamentals({
      facts: {
        'us-gaap': {
          // The yuan has lost a twelfth of its value within the year.
          Revenues: {
            units: {
              CNY: [year(2020, 717), year(2021, 853), year(2022, 869)],
              USD: [year(2021, 134.6), year(2022, 126.5)],
            },
          },
        },
      },
    });
    // The value is in dollars but the change comes from yuan: 869 against 853 is 1.88%. The dollar
    // amounts would show a fall of about 6%. The previous value is null, so the 134.6 dollars
    // aren't offered for comparison.
    expect(annual).toMatchObject({
      revenue: { latest: { value: 126.5 }, previous: null },
      revenueChangePct: 1.88,
    });
  });

  // Both counts carry a later date than the weighted average, so choosing by date alone would pick
  // them.
  test.each([843, 85_000_000])('ignore a cover page with %d of 850 million shares', (count) => {
    const shares = (val: number, end: string) => ({ units: { shares: [row('', end, val)] } });
    const { balanceSheet } = buildResearchFundamentals({
      facts: {
        dei: { EntityCommonStockSharesOutstanding: shares(count, '2025-07-20') },
        'us-gaap': {
          WeightedAverageNumberOfDilutedSharesOutstanding: shares(850_000_000, '2025-06-30'),
        },
      },
    });
    expect(balanceSheet.sharesOutstanding.latest?.value).toBe(850_000_000);
  });
});

describe('market figures', () => {
  // The high is 15 above the close and the low 10 below it, which fixes the range that the tests
  // expect.
  const bar = (date: string, close: number) => ({
    date,
    open: close,
    high: close + 15,
    low: close - 10,
    close,
    volume: 10,
  });
  // The middle bar has only a close. If it counted, the change would be 59 instead of 10.
  const { summary } = summarizeResearchBars([
    bar('d1', 50),
    { date: 'd2', close: 1 },
    bar('d3', 60),
  ]);

  test('skip an invalid bar', () => {
    // The high is 60 + 15 = 75 and the low 50 - 10 = 40. The last close of 60 is thus 20% below
    // the high and 50% above the low.
    expect(summary).toMatchObject({
      change: 10,
      changePercent: 20,
      high52Week: 75,
      distanceFromHighPct: -20,
      distanceFromLowPct: 50,
    });
  });

  test('have no change when the previous trading day is missing, and no price without the last', () => {
    // The bars carry a time of day while the missing dates don't, so the two must be matched by
    // day.
    const days = ['2026-07-13', '2026-07-14', '2026-07-16'].map((day) => bar(`${day}T13:30`, 50));
    const changeWithout = (date: string) => summarizeResearchBars(days, [date]).summary?.change;
    // July 15 lies between the last two bars, so their difference isn't the change of one day.
    // July 10 lies before all bars and doesn't affect it.
    expect([changeWithout('2026-07-15'), changeWithout('2026-07-10')]).toEqual([null, 0]);
    // A missing day after the last bar makes its close outdated as a price, but the high and the
    // average volume still hold.
    const { summary } = summarizeResearchBars(days, ['2026-07-17']);
    expect(summary).toMatchObject({ high52Week: 65, avgVolume: 10 });
    // A separate check is needed, since toMatchObject ignores additional properties.
    expect(summary).not.toHaveProperty('lastPrice');
  });

  // The limit passed below is 30 minutes, so a price is fresh at 10 minutes and too old at 40. A
  // fresh 200 replaces the close of 60 with a warning, while a fresh 40 leaves it in place without
  // one.
  test.each([
    [200, 10, 200, 'using scanner price'],
    [200, 40, 60, 'keeping historical price'],
    [40, 10, 60, ''],
  ])(
    'a scanner price of %d that is %d minutes old gives the last price %d',
    (price, minutes, lastPrice, warning) => {
      const timestamp = new Date(Date.now() - minutes * 60_000).toISOString();
      // All rows share one summary, so the merge must not modify it: the 200 of the first row
      // would otherwise be the starting price of the next.
      const { snapshot, warnings } = mergeScannerRow(
        summary,
        { price, timestamp, sector: 'Energy' },
        1_800_000,
      );
      // The sector is taken over even when the price isn't, and a last price of 200 doesn't raise
      // the high of 75.
      expect(snapshot).toMatchObject({ lastPrice, high52Week: 75, sector: 'Energy' });
      expect(warnings).toEqual(warning ? [expect.stringContaining(warning)] : []);
    },
  );
});

// Longer symbols match in any case but only as whole words, and the dot in BRK.B stands for
// itself. A symbol of one letter needs a sign such as parentheses, an exchange prefix or "$",
// because "A" is also an ordinary word.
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
])('the symbol %s is mentioned in "%s": %s', (symbol, text, expected) => {
  expect(buildSymbolPattern(symbol).test(text)).toBe(expected);
});

// The report date must equal the end of the quarter. The 8-K comes first and is the newest, yet it
// isn't chosen, and a quarter without a report of its own gets no link instead of the nearest one.
test.each([
  ['2025-10-31', '10-K'],
  ['2025-07-31', '10-Q'],
  ['2025-04-30', undefined],
])('the results of the quarter to %s link to its own report', (periodEnd, form) => {
  const filings = [
    { form: '8-K', reportDate: '2025-12-01' },
    { form: '10-K', reportDate: '2025-10-31' },
    { form: '10-Q', reportDate: '2025-07-31' },
  ] as ResearchFiling[];
  // The casts allow partial objects with just the fields that matter to this test.
  const fundamentals = { latestQuarter: { periodEnd } } as ResearchFundamentals;
  expect(findResultsFiling({ filings, fundamentals })?.form).toBe(form);
});
