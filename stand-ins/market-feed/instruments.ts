import { mixText, uniform } from './random';

export interface Instrument {
  symbol: string;
  name: string;
  kind: 'stock' | 'fund' | 'crypto' | 'index' | 'future';
  /** Approximate price at the start of 2026, in dollars. */
  price: number;
  /** Daily volatility as a fraction of the price. Below 0, it moves against its fund. */
  dailyDeviation: number;
  /** Average daily volume: shares, or dollars for a pair. */
  dailyVolume: number;
  seed: number;
  /** Minute of the day (Eastern Time) from which trading is halted until the next day. */
  haltedFrom?: number;
  /** A split: unadjusted prices before this date are multiplied by the ratio. */
  split?: { date: string; ratio: number };
  /** Its exchange, if not in New York. */
  timeZone?: string;
}

export const yahooQuoteTypes = {
  stock: 'EQUITY',
  fund: 'ETF',
  crypto: 'CRYPTOCURRENCY',
  index: 'INDEX',
  future: 'FUTURE',
};

/** First day of history for all instruments. */
export const firstTradeDate = '2010-01-04';

type Row = [symbol: string, name: string, price: number, percent: number, millions: number];

const stocks: Row[] = [
  ['AAPL', 'Apple Inc.', 270, 1.4, 48],
  ['ABBV', 'AbbVie Inc.', 225, 1.2, 6],
  ['ADBE', 'Adobe Inc.', 350, 1.8, 4],
  ['AMD', 'Advanced Micro Devices, Inc.', 215, 3, 45],
  ['AMZN', 'Amazon.com, Inc.', 230, 1.8, 40],
  ['AVGO', 'Broadcom Inc.', 345, 2.6, 22],
  ['BA', 'The Boeing Company', 215, 1.9, 8],
  ['BAC', 'Bank of America Corporation', 54, 1.3, 35],
  ['BRK-B', 'Berkshire Hathaway Inc.', 500, 0.9, 4.5],
  ['COIN', 'Coinbase Global, Inc.', 240, 4, 9],
  ['COST', 'Costco Wholesale Corporation', 880, 1.1, 2.2],
  ['CRM', 'Salesforce, Inc.', 262, 1.8, 7],
  ['CVX', 'Chevron Corporation', 150, 1.3, 8],
  ['DIS', 'The Walt Disney Company', 113, 1.4, 8],
  ['F', 'Ford Motor Company', 13.3, 1.9, 55],
  ['GE', 'GE Aerospace', 310, 1.7, 5],
  ['GME', 'GameStop Corp.', 21, 3.4, 8],
  ['GOOG', 'Alphabet Inc.', 314, 1.7, 20],
  ['GOOGL', 'Alphabet Inc.', 313, 1.7, 32],
  ['HD', 'The Home Depot, Inc.', 345, 1.3, 4],
  ['IBM', 'International Business Machines Corporation', 300, 1.4, 4],
  ['INTC', 'Intel Corporation', 37, 3, 80],
  ['JNJ', 'Johnson & Johnson', 207, 0.9, 8],
  ['JPM', 'JPMorgan Chase & Co.', 322, 1.2, 8],
  ['KO', 'The Coca-Cola Company', 70, 0.8, 15],
  ['LLY', 'Eli Lilly and Company', 1075, 1.8, 3],
  ['MA', 'Mastercard Incorporated', 570, 1.1, 3],
  ['MCD', "McDonald's Corporation", 305, 0.9, 3.5],
  ['META', 'Meta Platforms, Inc.', 660, 1.9, 14],
  ['MRK', 'Merck & Co., Inc.', 105, 1.3, 11],
  ['MSFT', 'Microsoft Corporation', 484, 1.3, 22],
  ['MU', 'Micron Technology, Inc.', 285, 3.3, 25],
  ['NFLX', 'Netflix, Inc.', 94, 1.8, 35],
  ['NKE', 'NIKE, Inc.', 63, 1.9, 14],
  ['NVDA', 'NVIDIA Corporation', 187, 2.4, 170],
  ['ORCL', 'Oracle Corporation', 195, 2.6, 22],
  ['PEP', 'PepsiCo, Inc.', 143, 1, 7],
  ['PFE', 'Pfizer Inc.', 25, 1.2, 42],
  ['PG', 'The Procter & Gamble Company', 143, 0.9, 8],
  ['PLTR', 'Palantir Technologies Inc.', 178, 3.5, 50],
  ['PYPL', 'PayPal Holdings, Inc.', 58, 1.9, 13],
  ['QCOM', 'QUALCOMM Incorporated', 171, 2, 8],
  ['SHOP', 'Shopify Inc.', 161, 2.8, 8],
  ['SOFI', 'SoFi Technologies, Inc.', 26, 3.5, 60],
  ['T', 'AT&T Inc.', 24.8, 1, 38],
  ['TSLA', 'Tesla, Inc.', 450, 3.2, 80],
  ['TSM', 'Taiwan Semiconductor Manufacturing', 304, 2.1, 12],
  ['UBER', 'Uber Technologies, Inc.', 82, 2, 18],
  ['UNH', 'UnitedHealth Group Incorporated', 330, 1.8, 8],
  ['V', 'Visa Inc.', 350, 1, 6],
  ['WMT', 'Walmart Inc.', 111, 1, 20],
  ['XOM', 'Exxon Mobil Corporation', 120, 1.3, 15],
];

/** The stocks listed by the screeners and the SEC. */
export const listedStocks = stocks.map(([symbol]) => symbol);

/**
 * Instruments with unusual data, for testing. The screeners omit them, because they would lead the
 * demo's movers.
 */
const testStocks: Row[] = [
  ['QUIET', 'Quiet Harbor Trust', 48, 0.4, 0.02],
  ['WILD', 'Wild Rocket Labs', 12, 9, 90],
  ['HALT', 'Halted Holdings', 31, 2.5, 5],
  ['7203.T', 'Toyota Motor Corporation', 3300, 1.5, 20],
];

const funds: Row[] = [
  ['AIQ', 'Global X Artificial Intelligence & Technology ETF', 51, 1.4, 1.5],
  ['ARKK', 'ARK Innovation ETF', 77, 2.4, 8],
  ['DIA', 'SPDR Dow Jones Industrial Average ETF', 481, 0.9, 5],
  ['GLD', 'SPDR Gold Shares', 396, 1.1, 11],
  ['IWM', 'iShares Russell 2000 ETF', 246, 1.3, 32],
  ['QQQ', 'Invesco QQQ Trust', 614, 1.2, 50],
  ['SMH', 'VanEck Semiconductor ETF', 360, 2, 7],
  ['SOXL', 'Direxion Daily Semiconductor Bull 3X Shares', 44, 6, 70],
  ['SOXS', 'Direxion Daily Semiconductor Bear 3X Shares', 3.4, 6, 180],
  ['SPY', 'SPDR S&P 500 ETF', 682, 0.9, 70],
  ['SQQQ', 'ProShares UltraPro Short QQQ', 67, 3.6, 60],
  ['TLT', 'iShares 20+ Year Treasury Bond ETF', 87, 0.7, 35],
  ['TQQQ', 'ProShares UltraPro QQQ', 54, 3.6, 75],
  ['UVXY', 'ProShares Ultra VIX Short-Term Futures ETF', 36, 6, 15],
  ['XLE', 'Energy Select Sector SPDR Fund', 45, 1.3, 30],
  ['XLF', 'Financial Select Sector SPDR Fund', 55, 1, 40],
  ['XLB', 'Materials Select Sector SPDR Fund', 45, 1, 10],
  ['XLC', 'Communication Services Select Sector SPDR Fund', 118, 1.1, 6],
  ['XLI', 'Industrial Select Sector SPDR Fund', 155, 1, 10],
  ['XLK', 'Technology Select Sector SPDR Fund', 144, 1.4, 15],
  ['XLP', 'Consumer Staples Select Sector SPDR Fund', 78, 0.7, 14],
  ['XLRE', 'Real Estate Select Sector SPDR Fund', 40, 1, 8],
  ['XLU', 'Utilities Select Sector SPDR Fund', 43, 0.9, 20],
  ['XLV', 'Health Care Select Sector SPDR Fund', 155, 0.9, 11],
  ['XLY', 'Consumer Discretionary Select Sector SPDR Fund', 119, 1.2, 9],
];

/** Indices and futures trade during the stocks' hours here. `^TNX` is a yield in percent. */
const indices: Row[] = [
  ['^GSPC', 'S&P 500', 6845, 0.9, 50],
  ['^IXIC', 'NASDAQ Composite', 23_240, 1.2, 50],
  ['^DJI', 'Dow Jones Industrial Average', 48_060, 0.8, 50],
  ['^RUT', 'Russell 2000', 2480, 1.3, 50],
  ['^VIX', 'CBOE Volatility Index', 16, -4, 50],
  ['^TNX', 'CBOE Interest Rate 10 Year T Note', 4.16, 1, 50],
  ['DX-Y.NYB', 'US Dollar Index', 98, 0.4, 50],
];

/** The funds with whose prices the indices move. */
const fundsOfIndices: Record<string, string> = {
  '^GSPC': 'SPY',
  '^IXIC': 'QQQ',
  '^DJI': 'DIA',
  '^RUT': 'IWM',
  '^VIX': 'SPY',
};

const futures: Row[] = [
  ['CL=F', 'Crude Oil', 58, 1.9, 0.3],
  ['GC=F', 'Gold', 4330, 1.1, 0.2],
];

const pairs: Row[] = [
  ['BTC-USD', 'Bitcoin USD', 88_000, 2.3, 45_000],
  ['ETH-USD', 'Ethereum USD', 2_970, 3.2, 25_000],
  ['SOL-USD', 'Solana USD', 125, 4, 5_000],
  ['XRP-USD', 'XRP USD', 1.87, 3.8, 3_000],
  ['DOGE-USD', 'Dogecoin USD', 0.125, 4.5, 1_500],
];

const splits: Record<string, Instrument['split']> = {
  NVDA: { date: '2024-06-10', ratio: 10 },
  TSLA: { date: '2022-08-25', ratio: 3 },
  AAPL: { date: '2020-08-31', ratio: 4 },
};

/**
 * Returns the instrument of a ticker. Any ticker of one to five letters exists; others are unknown.
 */
export function createInstruments(seed: number): (symbol: string) => Instrument | null {
  const known = new Map<string, Instrument>();
  const add = (kind: Instrument['kind'], [symbol, name, price, percent, millions]: Row) => {
    const instrument: Instrument = {
      symbol,
      name,
      kind,
      price,
      dailyDeviation: percent / 100,
      dailyVolume: millions * 1e6,
      seed: mixText(fundsOfIndices[symbol] ?? symbol, seed),
      haltedFrom: symbol === 'HALT' ? 10 * 60 + 45 : undefined,
      split: splits[symbol],
      timeZone: symbol.endsWith('.T') ? 'Asia/Tokyo' : undefined,
    };
    known.set(symbol, instrument);
    return instrument;
  };
  for (const row of [...stocks, ...testStocks]) add('stock', row);
  for (const row of funds) add('fund', row);
  for (const row of indices) add('index', row);
  for (const row of futures) add('future', row);
  for (const row of pairs) add('crypto', row);

  return (symbol) => {
    const instrument = known.get(symbol);
    if (instrument || !/^[A-Z]{1,5}$/.test(symbol)) return instrument ?? null;
    const key = mixText(symbol, seed);
    // Prices from 5 to 400 dollars and volumes from 0.2 to 40 million, skewed towards the low end.
    const price = Math.round(500 * 80 ** uniform(key, 1)) / 100;
    const millions = 0.2 * 200 ** uniform(key, 2);
    return add('stock', [
      symbol,
      `${symbol} Corporation`,
      price,
      1 + 3 * uniform(key, 3),
      millions,
    ]);
  };
}
