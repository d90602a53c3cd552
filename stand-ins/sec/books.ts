/** A company's filings and XBRL facts, with the repetitions and gaps of real ones. */
import { addDays, toCalendarDate } from '../../app/shared/calendar-dates';
import type { Company } from '../market-feed';

/**
 * Counted from the last day of the quarter. A fourth quarter is thus filed on 1 February, and
 * until then it is absent from filings and facts.
 */
const FILING_DELAY_DAYS = 32;
const QUARTERS = 12;

/** Quarters are numbered from January of the year 0. */
const startOf = (quarter: number) =>
  toCalendarDate(Date.UTC(Math.floor(quarter / 4), (quarter % 4) * 3));
/**
 * The day before the next quarter starts, which spares a table of month lengths: 8104 is the first
 * quarter of 2026 and ends on 31 March.
 */
const endOf = (quarter: number) => addDays(startOf(quarter + 1), -1);

/** Reports filed so far, oldest first. */
function listReports(cik: string, now: number) {
  // The first quarter of next year, which the range below excludes. In 2026 it is 8108, so the
  // candidates are 8092 to 8107, the four years from 2023 to 2026. The filter then drops what is
  // not filed yet, leaving 11 reports in January and 15 at the end of the year.
  const last = (new Date(now).getUTCFullYear() + 1) * 4;
  return Array.from({ length: QUARTERS + 4 }, (_, index) => last - QUARTERS - 4 + index)
    .map((quarter) => ({
      quarter,
      accn: `${cik}-${String(Math.floor(quarter / 4)).slice(2)}-0000${(quarter % 4) + 1}0`,
      fy: Math.floor(quarter / 4),
      fp: quarter % 4 === 3 ? 'FY' : `Q${(quarter % 4) + 1}`,
      form: quarter % 4 === 3 ? '10-K' : '10-Q',
      filed: addDays(endOf(quarter), FILING_DELAY_DAYS),
    }))
    .filter(({ filed }) => Date.parse(filed) <= now);
}

/**
 * Parallel lists, newest first. Each report is accompanied by an insider form and an earnings
 * release.
 */
export function listRecentFilings(cik: string, now: number) {
  // Within each group the dates descend: a report of 1 February is followed by a release of 31
  // January and an insider form of 12 January. The last digit of the accession number (0, 1 or 2)
  // keeps the three apart.
  const rows = listReports(cik, now)
    .reverse()
    .flatMap(({ quarter, accn, form, filed }) => [
      { form, accn, filed, report: endOf(quarter) },
      {
        form: '8-K',
        accn: accn.replace(/0$/, '1'),
        filed: addDays(filed, -1),
        report: addDays(filed, -1),
      },
      { form: '4', accn: accn.replace(/0$/, '2'), filed: addDays(filed, -20), report: '' },
    ]);
  // The same index means the same filing in each list, so all of them must come from the same rows
  // in the same order.
  return {
    form: rows.map(({ form }) => form),
    accessionNumber: rows.map(({ accn }) => accn),
    filingDate: rows.map(({ filed }) => filed),
    reportDate: rows.map(({ report }) => report),
    primaryDocument: rows.map(({ filed }) => `report-${filed}.htm`),
    primaryDocDescription: rows.map(({ form }) => form),
  };
}

export function listFacts(cik: string, company: Company, now: number) {
  const { revenue, growth, netMargin, equity, shares } = company;
  const reports = listReports(cik, now);
  // Growth compounds over four quarters and is centred on the middle of 2026, so that year's
  // quarters add up to roughly the company's revenue. With growth of 0.2, its first quarter is
  // scaled by about 0.93 and its last by about 1.07.
  const scaleOf = (quarter: number) => (1 + growth) ** ((quarter - 2026 * 4 - 1.5) / 4);

  /**
   * Each report contains the year to date and the quarter (a 10-K only the year), for this year and
   * the previous one.
   */
  function flow(shareOfRevenue: number, unit = 'USD') {
    const rows = reports.flatMap(({ quarter: reported, ...report }) =>
      [reported - 4, reported].flatMap((last) => {
        // The set merges equal starts. A second-quarter report has January to June and April to
        // June, but in the first quarter both periods are the same and give one row.
        const firsts = new Set([last - (last % 4), ...(report.form === '10-Q' ? [last] : [])]);
        return [...firsts].map((first) => {
          let value = 0;
          for (let one = first; one <= last; one++)
            value += (revenue / 4) * scaleOf(one) * shareOfRevenue;
          const val = Number(value.toFixed(unit === 'USD' ? 0 : 2));
          // Rows for the previous year also carry the number and fiscal year of the report that
          // repeats them, so one period occurs under several filings.
          return { start: startOf(first), end: endOf(last), val, ...report };
        });
      }),
    );
    return { units: { [unit]: rows } };
  }

  // A balance holds on one day, so its rows have an end but no start. Dollar amounts grow with the
  // company, while a number of shares stays constant.
  function balance(amount: number, unit = 'USD') {
    const rows = reports.map(({ quarter, ...report }) => {
      const val = Math.round(unit === 'USD' ? amount * scaleOf(quarter) : amount);
      return { end: endOf(quarter), val, ...report };
    });
    return { units: { [unit]: rows } };
  }

  // Keep the shares consistent when changing them: assets (1.9) are liabilities (0.9) plus equity
  // (1), and long-term debt (0.3) is its current (0.04) and noncurrent (0.26) parts.
  return {
    dei: { EntityCommonStockSharesOutstanding: balance(shares, 'shares') },
    'us-gaap': {
      Revenues: flow(1),
      // Only part of the total, as in many real filings.
      RevenueFromContractWithCustomerExcludingAssessedTax: flow(0.8),
      GrossProfit: flow(0.25 + 1.3 * netMargin),
      OperatingIncomeLoss: flow(1.25 * netMargin),
      NetIncomeLoss: flow(netMargin),
      EarningsPerShareDiluted: flow(netMargin / shares, 'USD/shares'),
      Assets: balance(1.9 * equity),
      Liabilities: balance(0.9 * equity),
      StockholdersEquity: balance(equity),
      CashAndCashEquivalentsAtCarryingValue: balance(1.5 * netMargin * equity),
      LongTermDebtCurrent: balance(0.04 * equity),
      LongTermDebtNoncurrent: balance(0.26 * equity),
      LongTermDebt: balance(0.3 * equity),
    },
  };
}
