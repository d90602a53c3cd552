/**
 * Fundamentals from the SEC's XBRL company facts. Only `start` and `end` identify a row's period:
 * every filing repeats older ones, and a 10-Q contains the year to date beside the quarter.
 */
import type {
  ResearchFactPick,
  ResearchFactRow,
  ResearchFundamentals,
} from '../shared/research-snapshots';
import { isRecord, readList, readRecord, readText, toAmountOrNull } from '../shared/value-readers';
import { pctChange, toDecimals } from './figures';

type Fields = Record<string, unknown>;
type RowFilter = (row: ResearchFactRow, start: string) => boolean;

const DAY_MS = 86_400_000;
const QUARTER_DAYS = [80, 120] as const;
const YEAR_DAYS = [350, 380] as const;
/** The statement's total first: a company may report its sales to customers beside it. */
const REVENUE = [
  'Revenues',
  'RevenuesNetOfInterestExpense',
  'RevenueFromContractWithCustomerExcludingAssessedTax',
  'RevenueFromContractWithCustomerIncludingAssessedTax',
  'SalesRevenueNet',
];
const NET_INCOME = ['NetIncomeLoss', 'ProfitLoss'];
const CASH = [
  'CashAndCashEquivalentsAtCarryingValue',
  'CashCashEquivalentsRestrictedCashAndRestrictedCashEquivalents',
];
/** No company buys back so much of itself within a year. */
const MAX_SHARES_RATIO = 5;
const AVERAGE_SHARES = 'WeightedAverageNumberOfDilutedSharesOutstanding';

const daysBetween = (from: string, to: string) => (Date.parse(to) - Date.parse(from)) / DAY_MS;

function spans(from: string, to: string, [min, max]: readonly [number, number]): boolean {
  const days = daysBetween(from, to);
  return days >= min && days <= max;
}

/** Proxy statements and releases repeat figures without naming a fiscal period. */
const isOfReport = ({ form, fp }: ResearchFactRow) =>
  fp !== '' || form === '10-Q' || form === '10-K';
/** A 10-K may hold its fourth quarter. */
const isQuarterly: RowFilter = (row, start) =>
  isOfReport(row) &&
  (start ? spans(start, row.end, QUARTER_DAYS) : row.fp !== 'FY' && row.form !== '10-K');
const isAnnual: RowFilter = ({ form, fp, end }, start) =>
  (form === '10-K' || fp === 'FY') && (!start || spans(start, end, YEAR_DAYS));

function dig(value: unknown, ...keys: string[]): unknown {
  return keys.reduce((found, key) => (isRecord(found) ? found[key] : undefined), value);
}

function readRow(concept: string, unit: string, row: Fields): ResearchFactRow | null {
  const value = toAmountOrNull(row['val']);
  const end = readText(row['end']);
  if (value === null || !end) return null;
  const text = (name: string) => readText(row[name]);
  const fy = toAmountOrNull(row['fy']);
  return {
    concept,
    unit,
    value,
    form: text('form'),
    filed: text('filed'),
    end,
    fy,
    fp: text('fp'),
    frame: text('frame'),
  };
}

const newestFirst = (a: string, b: string) => Number(a < b) - Number(a > b);

/**
 * The rows of all the concepts: latest period first; of one period in the order of the concepts,
 * and of one concept last filed first.
 */
function flattenConceptFacts(
  facts: unknown,
  concepts: string[],
  units: string[],
  accepts?: RowFilter,
) {
  const rows = concepts.flatMap((concept) => {
    const byUnit = dig(facts, 'us-gaap', concept, 'units') ?? dig(facts, 'dei', concept, 'units');
    return units.flatMap((unit) =>
      readList(dig(byUnit, unit))
        .filter(isRecord)
        .flatMap((fields) => {
          const row = readRow(concept, unit, fields);
          return row && (accepts?.(row, readText(fields['start'])) ?? true) ? [row] : [];
        }),
    );
  });
  return rows.sort(
    (a, b) =>
      newestFirst(a.end, b.end) ||
      concepts.indexOf(a.concept) - concepts.indexOf(b.concept) ||
      newestFirst(a.filed, b.filed),
  );
}

/** A bank's sales to customers are only its fees, and many have no concept for the total. */
function readRevenue(read: (concepts: string[]) => ResearchFactRow[]): ResearchFactRow[] {
  const bankPeriods = read(['NoninterestIncome']).map(({ end }) => end);
  return read(REVENUE).filter(
    ({ concept, end }) =>
      !concept.startsWith('RevenueFromContractWithCustomer') || !bankPeriods.includes(end),
  );
}

/** The newest end of several figures: companies give concepts up, and the old rows stay. */
const newestEnd = (...figures: ResearchFactRow[][]) =>
  figures.map(([row]) => row?.end ?? '').sort(newestFirst)[0] || null;

/** The figure of the period that ends at `end`, and that of a year before: by one concept if possible. */
function pickFact(rows: ResearchFactRow[], end: string | null): ResearchFactPick {
  const latest = rows.find((row) => row.end === end) ?? null;
  const yearBefore = latest ? rows.filter((row) => spans(row.end, latest.end, YEAR_DAYS)) : [];
  const previous = yearBefore.find(({ concept }) => concept === latest?.concept) ?? yearBefore[0];
  return { latest, previous: previous ?? null };
}

const yearOnYear = ({ latest, previous }: ResearchFactPick) =>
  pctChange(latest?.value, previous?.value);

/**
 * `balanceEnd` separates current quarters from old ones, since some companies switched to yearly
 * reports.
 */
function buildLatestQuarter(
  facts: unknown,
  balanceEnd: string | null,
): ResearchFundamentals['latestQuarter'] {
  const read = (concepts: string[], units = ['USD']) =>
    flattenConceptFacts(facts, concepts, units, isQuarterly);
  const revenueRows = readRevenue(read);
  const netIncomeRows = read(NET_INCOME);
  const newest = newestEnd(revenueRows, netIncomeRows);
  const isOld = newest && balanceEnd && daysBetween(newest, balanceEnd) > YEAR_DAYS[1];
  const end = isOld ? null : newest;
  const revenue = pickFact(revenueRows, end);
  const netIncome = pickFact(netIncomeRows, end);
  const grossProfit = pickFact(read(['GrossProfit']), end);
  const operatingIncome = pickFact(read(['OperatingIncomeLoss']), end);
  const margin = ({ latest }: ResearchFactPick) =>
    latest && revenue.latest?.value
      ? toDecimals((latest.value / revenue.latest.value) * 100, 2)
      : null;
  return {
    periodEnd: end,
    filed: (revenue.latest ?? netIncome.latest)?.filed || null,
    revenue,
    grossProfit,
    operatingIncome,
    netIncome,
    epsDiluted: pickFact(read(['EarningsPerShareDiluted'], ['USD/shares', 'USD / shares']), end),
    revenueChangePct: yearOnYear(revenue),
    netIncomeChangePct: yearOnYear(netIncome),
    grossMarginPct: margin(grossProfit),
    operatingMarginPct: margin(operatingIncome),
    netMarginPct: margin(netIncome),
  };
}

/** A foreign company has most of its rows in its own currency, and converts only the last year. */
function readCurrency(facts: unknown, concept: string): string {
  const units = Object.entries(readRecord(dig(facts, 'us-gaap', concept, 'units')));
  const [own] = units.sort(([, a], [, b]) => readList(b).length - readList(a).length);
  return own?.[0] ?? 'USD';
}

function buildAnnual(facts: unknown): ResearchFundamentals['annual'] {
  const read = (concepts: string[], unit = 'USD') =>
    flattenConceptFacts(facts, concepts, [unit], isAnnual);
  const rows = readRevenue(read);
  const revenue = pickFact(rows, newestEnd(rows, read(NET_INCOME)));
  if (!revenue.latest) return { revenue, revenueChangePct: null };
  const { concept, end } = revenue.latest;
  const currency = readCurrency(facts, concept);
  if (currency === 'USD') return { revenue, revenueChangePct: yearOnYear(revenue) };
  // Each year was converted to dollars at a rate of its own, so they can't be compared.
  const own = pickFact(read([concept], currency), end);
  return { revenue: { ...revenue, previous: null }, revenueChangePct: yearOnYear(own) };
}

/** Null without a long-term figure: the short part alone would pass for the whole. */
function sumDebt(amountOf: (concept: string) => number | undefined): number | null {
  const maturing =
    amountOf('LongTermDebtCurrent') ?? amountOf('LongTermDebtAndCapitalLeaseObligationsCurrent');
  const borrowings = amountOf('ShortTermBorrowings') ?? 0;
  // Some report their maturing debt a second time as borrowings.
  const otherBorrowings = borrowings === maturing ? 0 : borrowings;
  const current = amountOf('DebtCurrent') ?? (maturing ?? 0) + otherBorrowings;
  const longTerm =
    amountOf('LongTermDebtNoncurrent') ?? amountOf('LongTermDebtAndCapitalLeaseObligations');
  if (longTerm !== undefined) return longTerm + current;

  // It includes the maturing part only if the company reports that too.
  const withMaturing =
    amountOf('LongTermDebt') ??
    amountOf('LongTermDebtAndCapitalLeaseObligationsIncludingCurrentMaturities');
  return withMaturing === undefined ? null : withMaturing + current - (maturing ?? 0);
}

/** Without the counts that a cover page gives on another scale. */
function readShareCounts(facts: unknown): ResearchFactRow[] {
  const [average] = flattenConceptFacts(facts, [AVERAGE_SHARES], ['shares']);
  return flattenConceptFacts(
    facts,
    ['EntityCommonStockSharesOutstanding', AVERAGE_SHARES],
    ['shares'],
  ).filter(({ value }) => value * MAX_SHARES_RATIO > (average?.value ?? 0));
}

function buildBalanceSheet(facts: unknown): ResearchFundamentals['balanceSheet'] {
  const read = (...concepts: string[]) => flattenConceptFacts(facts, concepts, ['USD']);
  const assetRows = read('Assets');
  const end = newestEnd(assetRows);
  const pick = (...concepts: string[]) => pickFact(read(...concepts), end);
  const assets = pickFact(assetRows, end);
  const cash = pick(...CASH);
  const totalDebt = sumDebt((concept) => pick(concept).latest?.value);
  const shares = readShareCounts(facts);
  // The cover page counts the shares some weeks after the period.
  const sharesEnd = newestEnd(shares);
  return {
    periodEnd: end,
    filed: assets.latest?.filed || null,
    assets,
    liabilities: pick('Liabilities'),
    equity: pick('StockholdersEquity'),
    cash,
    debtCurrent: pick(
      'DebtCurrent',
      'ShortTermBorrowings',
      'LongTermDebtCurrent',
      'LongTermDebtAndCapitalLeaseObligationsCurrent',
    ),
    debtLongTerm: pick(
      'LongTermDebtNoncurrent',
      'LongTermDebtAndCapitalLeaseObligations',
      'LongTermDebt',
      'LongTermDebtAndCapitalLeaseObligationsIncludingCurrentMaturities',
    ),
    totalDebt: totalDebt || null,
    netCash: cash.latest && totalDebt ? toDecimals(cash.latest.value - totalDebt, 2) : null,
    sharesOutstanding: pickFact(shares, sharesEnd && end && sharesEnd < end ? null : sharesEnd),
  };
}

export function buildResearchFundamentals({ facts }: Fields): ResearchFundamentals {
  const balanceSheet = buildBalanceSheet(facts);
  return {
    currency: 'USD',
    latestQuarter: buildLatestQuarter(facts, balanceSheet.periodEnd),
    annual: buildAnnual(facts),
    balanceSheet,
  };
}
