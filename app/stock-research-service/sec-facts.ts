/**
 * Fundamentals from the SEC's XBRL company facts. Only `start` and `end` tell a row's period: every
 * filing repeats older ones, and a 10-Q holds the year to date beside the quarter.
 */
import type {
  ResearchFactPick,
  ResearchFactRow,
  ResearchFundamentals,
} from '../shared/research-snapshots';
import { isRecord, readList, readText, toAmountOrNull } from '../shared/value-readers';
import { pctChange, toDecimals } from './figures';

type Fields = Record<string, unknown>;
type RowFilter = (row: ResearchFactRow, start: string) => boolean;

const DAY_MS = 86_400_000;
const QUARTER_DAYS = [80, 120] as const;
const YEAR_DAYS = [350, 380] as const;
const REVENUE = [
  'RevenueFromContractWithCustomerExcludingAssessedTax',
  'Revenues',
  'SalesRevenueNet',
];
const CASH = [
  'CashAndCashEquivalentsAtCarryingValue',
  'CashCashEquivalentsRestrictedCashAndRestrictedCashEquivalents',
];
const SHARES = [
  'EntityCommonStockSharesOutstanding',
  'WeightedAverageNumberOfDilutedSharesOutstanding',
];

function spans(from: string, to: string, [min, max]: readonly [number, number]): boolean {
  const days = (Date.parse(to) - Date.parse(from)) / DAY_MS;
  return days >= min && days <= max;
}

const isQuarterly: RowFilter = ({ form, fp, end }, start) =>
  (form === '10-Q' || (fp !== '' && fp !== 'FY')) && (!start || spans(start, end, QUARTER_DAYS));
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

/** The rows of all the concepts: latest period first, and of one period the last filed. */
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
  return rows.sort((a, b) => newestFirst(a.end, b.end) || newestFirst(a.filed, b.filed));
}

function pickLatestFact(rows: ResearchFactRow[]): ResearchFactPick {
  const [latest = null] = rows;
  const previous = latest && rows.find(({ end }) => spans(end, latest.end, YEAR_DAYS));
  return { latest, previous: previous ?? null };
}

function yearOnYear(rows: ResearchFactRow[]): number | null {
  const { latest, previous } = pickLatestFact(rows);
  return pctChange(latest?.value, previous?.value);
}

/** Companies give concepts up, and the old rows stay: figures that are combined share one date. */
const rowAt = (rows: ResearchFactRow[], end: string | undefined) =>
  rows.find((row) => row.end === end);

function buildLatestQuarter(facts: unknown): ResearchFundamentals['latestQuarter'] {
  const read = (concepts: string[], units = ['USD']) =>
    flattenConceptFacts(facts, concepts, units, isQuarterly);
  const revenue = read(REVENUE);
  const grossProfit = read(['GrossProfit']);
  const operatingIncome = read(['OperatingIncomeLoss']);
  const netIncome = read(['NetIncomeLoss']);
  const [sales] = revenue;
  const margin = (rows: ResearchFactRow[]) => {
    const row = rowAt(rows, sales?.end);
    return row && sales?.value ? toDecimals((row.value / sales.value) * 100, 2) : null;
  };
  return {
    periodEnd: (sales ?? netIncome[0])?.end ?? null,
    filed: (sales ?? netIncome[0])?.filed || null,
    revenue: pickLatestFact(revenue),
    grossProfit: pickLatestFact(grossProfit),
    operatingIncome: pickLatestFact(operatingIncome),
    netIncome: pickLatestFact(netIncome),
    epsDiluted: pickLatestFact(read(['EarningsPerShareDiluted'], ['USD/shares', 'USD / shares'])),
    revenueChangePct: yearOnYear(revenue),
    netIncomeChangePct: yearOnYear(netIncome),
    grossMarginPct: margin(grossProfit),
    operatingMarginPct: margin(operatingIncome),
    netMarginPct: margin(netIncome),
  };
}

/** `LongTermDebtCurrent` is part of both `LongTermDebt` and `DebtCurrent`, and counts once. */
function sumDebt(
  currentRows: ResearchFactRow[],
  longTerm: ResearchFactRow | undefined,
  end: string | undefined,
): number {
  const rows = currentRows.filter((row) => row.end === end);
  if (longTerm?.concept !== 'LongTermDebt') return (rows[0]?.value ?? 0) + (longTerm?.value ?? 0);
  const maturing = rows.find(({ concept }) => concept === 'LongTermDebtCurrent');
  const current = rows.find(({ concept }) => concept !== 'LongTermDebtCurrent');
  const overlap = current?.concept === 'DebtCurrent' ? (maturing?.value ?? 0) : 0;
  return longTerm.value + (current?.value ?? 0) - overlap;
}

function buildBalanceSheet(facts: unknown): ResearchFundamentals['balanceSheet'] {
  const read = (...concepts: string[]) => flattenConceptFacts(facts, concepts, ['USD']);
  const assets = read('Assets');
  const cash = read(...CASH);
  const debtCurrent = read('ShortTermBorrowings', 'DebtCurrent', 'LongTermDebtCurrent');
  const debtLongTerm = read('LongTermDebtNoncurrent', 'LongTermDebt');
  const end = assets[0]?.end;
  const totalDebt = sumDebt(debtCurrent, rowAt(debtLongTerm, end), end);
  const cashRow = rowAt(cash, end);
  return {
    periodEnd: end ?? null,
    filed: assets[0]?.filed || null,
    assets: pickLatestFact(assets),
    liabilities: pickLatestFact(read('Liabilities')),
    equity: pickLatestFact(read('StockholdersEquity')),
    cash: pickLatestFact(cash),
    debtCurrent: pickLatestFact(debtCurrent),
    debtLongTerm: pickLatestFact(debtLongTerm),
    totalDebt: totalDebt || null,
    netCash: cashRow && totalDebt ? toDecimals(cashRow.value - totalDebt, 2) : null,
    sharesOutstanding: pickLatestFact(flattenConceptFacts(facts, SHARES, ['shares'])),
  };
}

export function buildResearchFundamentals({ facts }: Fields): ResearchFundamentals {
  const annualRevenue = flattenConceptFacts(facts, REVENUE, ['USD'], isAnnual);
  return {
    currency: 'USD',
    latestQuarter: buildLatestQuarter(facts),
    annual: { revenue: pickLatestFact(annualRevenue), revenueChangePct: yearOnYear(annualRevenue) },
    balanceSheet: buildBalanceSheet(facts),
  };
}
