/**
 * Generated financials of the market's companies, shared by the stand-ins of Yahoo, the SEC and IB.
 */
import type { Instrument } from './instruments';
import { uniform } from './random';

/** Per sector and industry: each company with its market cap in billions at its listed price. */
const industries: [string, string, Record<string, number>][] = [
  ['Technology', 'Consumer Electronics', { AAPL: 4000 }],
  [
    'Technology',
    'Semiconductors',
    { NVDA: 4500, AVGO: 1630, TSM: 1570, AMD: 350, MU: 320, INTC: 175, QCOM: 183 },
  ],
  [
    'Technology',
    'Software',
    { MSFT: 3600, ORCL: 560, PLTR: 425, CRM: 248, SHOP: 210, UBER: 170, ADBE: 147 },
  ],
  ['Technology', 'Information Technology Services', { IBM: 280 }],
  [
    'Communication Services',
    'Internet Content & Information',
    { GOOG: 3790, GOOGL: 3780, META: 1660 },
  ],
  ['Communication Services', 'Entertainment', { NFLX: 400, DIS: 202 }],
  ['Communication Services', 'Telecom Services', { T: 176 }],
  ['Consumer Cyclical', 'Retail', { AMZN: 2460, HD: 343, NKE: 93, GME: 9 }],
  ['Consumer Cyclical', 'Restaurants', { MCD: 217 }],
  ['Consumer Cyclical', 'Auto Manufacturers', { TSLA: 1500, F: 53 }],
  ['Consumer Defensive', 'Discount Stores', { WMT: 885, COST: 390 }],
  ['Consumer Defensive', 'Consumer Goods', { PG: 334, KO: 301, PEP: 196 }],
  ['Financial Services', 'Banks', { JPM: 877, BAC: 394, SOFI: 33 }],
  ['Financial Services', 'Credit Services', { V: 675, MA: 512, PYPL: 54, COIN: 65 }],
  ['Financial Services', 'Insurance', { 'BRK-B': 1080 }],
  ['Healthcare', 'Drug Manufacturers', { LLY: 962, JNJ: 499, ABBV: 398, MRK: 261, PFE: 142 }],
  ['Healthcare', 'Healthcare Plans', { UNH: 299 }],
  ['Industrials', 'Aerospace & Defense', { GE: 327, BA: 168, WILD: 11 }],
  ['Energy', 'Oil & Gas Integrated', { XOM: 506, CVX: 302 }],
];

/**
 * Earnings are not a field: `revenue` times `netMargin` gives them back, since revenue is derived
 * by that division.
 */
export interface Company {
  sector: string;
  industry: string;
  shares: number;
  /** Annual figures of 2026 in dollars. */
  revenue: number;
  /** Growth rates and margins as fractions. */
  netMargin: number;
  /**
   * Between -0.03 and 0.22, so a company can also shrink.
   */
  growth: number;
  /**
   * A draw below about 0.23 gives 0, a company without dividends; the highest yield is 0.027.
   */
  dividendYield: number;
  /**
   * In dollars: the market cap divided by a number from 3 to 12.
   */
  equity: number;
}

/** Null for anything but a stock. */
export function companyOf({ symbol, kind, price, seed, dailyVolume }: Instrument): Company | null {
  if (kind !== 'stock') return null;
  // A stock missing from the table takes these two defaults and leaves `caps` undefined.
  const [sector = 'Industrials', industry = 'Conglomerates', caps] =
    industries.find((row) => symbol in row[2]) ?? [];
  // Without a listed cap, the price cancels out in `shares`, which becomes 150 days of volume:
  // QUIET, at 20,000 a day, has 3,000,000. With one, AAPL has 4000 billion / 270, about 14.8
  // billion.
  const marketCap = caps ? caps[symbol]! * 1e9 : price * dailyVolume * 150;
  const netMargin = 0.08 + 0.22 * uniform(seed, 11);
  // The market cap is 16 to 40 times earnings. With both draws at 0.5, AAPL earns 4000 / 28 = 143
  // billion, on a revenue of 143 / 0.19 = 752 billion.
  const earnings = marketCap / (16 + 24 * uniform(seed, 12));
  return {
    sector,
    industry,
    shares: Math.round(marketCap / price),
    revenue: earnings / netMargin,
    netMargin,
    growth: -0.03 + 0.25 * uniform(seed, 13),
    dividendYield: Math.max(0, 0.035 * uniform(seed, 14) - 0.008),
    equity: marketCap / (3 + 9 * uniform(seed, 15)),
  };
}
