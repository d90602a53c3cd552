/** Normalizes the bars and ticks of all sources, which use different field names. */
import type { MarketBar, MarketTick, QuoteFigures } from '../shared/market-bars';
import { firstPresent, safeIsoDate, toFiniteNumberOrNull } from '../shared/value-readers';

type RawRecord = Record<string, unknown>;

const names = {
  time: ['date', 'timestamp', 'time', 't'],
  open: ['open', 'o'],
  high: ['high', 'h'],
  low: ['low', 'l'],
  close: ['close', 'c'],
  barClose: ['close', 'c', 'price', 'p', 'last_price'],
  lastPrice: ['last_price', 'lastPrice', 'price', 'p', 'close', 'c'],
  volume: ['volume', 'v'],
  prevClose: ['prevClose', 'prev_close', 'pc'],
  change: ['change', 'ch'],
  changePercent: ['changePercent', 'change_percent', 'change_pct', 'cp'],
  marketHours: ['marketHours', 'market_hours', 'marketState'],
  afterHoursChange: [
    'afterHoursChange',
    'after_hours_change',
    'postMarketChange',
    'post_market_change',
  ],
  afterHoursChangePercent: [
    'afterHoursChangePercent',
    'after_hours_change_percent',
    'postMarketChangePercent',
    'post_market_change_percent',
  ],
  regularMarketPrice: [
    'regularMarketPrice',
    'regular_market_price',
    'regularPrice',
    'regular_price',
  ],
  bid: ['bid', 'bidPrice', 'bp'],
  ask: ['ask', 'askPrice', 'ap'],
  dayVolume: ['dayVolume'],
} as const;

function readNumber(raw: RawRecord, keys: readonly string[]): number | null {
  return toFiniteNumberOrNull(firstPresent(raw, keys));
}

/** Larger timestamps are in milliseconds since 1970, others in seconds. */
const LARGEST_SECONDS = 1e11;

function readTime(raw: RawRecord): string | null {
  const time = firstPresent(raw, names.time);
  if (typeof time === 'number') return safeIsoDate(time > LARGEST_SECONDS ? time : time * 1000);
  return typeof time === 'string' || time instanceof Date ? safeIsoDate(time) : null;
}

function positive(value: number | null): number | null {
  return value !== null && value > 0 ? value : null;
}

/** The previous close as sent, or else calculated from the change since then. */
function readPreviousClose(raw: RawRecord, price: number): number | null {
  const explicit = positive(readNumber(raw, names.prevClose));
  if (explicit !== null) return explicit;
  if (price <= 0) return null;
  const change = readNumber(raw, names.change);
  if (change !== null) return positive(price - change);
  const changePercent = readNumber(raw, names.changePercent);
  if (changePercent === null || changePercent === -100) return null;
  return positive(price / (1 + changePercent / 100));
}

/** Copies the quote fields that the source sent. Prices must be above 0. */
function addQuoteFigures(target: QuoteFigures, raw: RawRecord): void {
  for (const figure of [
    'change',
    'changePercent',
    'afterHoursChange',
    'afterHoursChangePercent',
    'dayVolume',
  ] as const) {
    const value = readNumber(raw, names[figure]);
    if (value !== null) target[figure] = value;
  }
  for (const price of ['regularMarketPrice', 'bid', 'ask'] as const) {
    const value = positive(readNumber(raw, names[price]));
    if (value !== null) target[price] = value;
  }
  const marketHours = firstPresent(raw, names.marketHours);
  if (marketHours !== null && marketHours !== '') target.marketHours = marketHours;
}

/** Returns null without a time or one of the four prices. */
export function normalizeBar(source: object | null | undefined): MarketBar | null {
  const raw = (source ?? {}) as RawRecord;
  const date = readTime(raw);
  const open = readNumber(raw, names.open);
  const high = readNumber(raw, names.high);
  const low = readNumber(raw, names.low);
  const close = readNumber(raw, names.barClose);
  if (date === null || open === null || high === null || low === null || close === null) {
    return null;
  }
  const volume = readNumber(raw, names.volume) ?? 0;
  const bar: MarketBar = { date, open, high, low, close, volume };
  const prevClose = readPreviousClose(raw, close);
  if (prevClose !== null) bar.prevClose = prevClose;
  addQuoteFigures(bar, raw);
  return bar;
}

/** Returns null without a time or a price. */
export function normalizeTick(source: object | null | undefined): MarketTick | null {
  const raw = (source ?? {}) as RawRecord;
  const date = readTime(raw);
  const lastPrice = readNumber(raw, names.lastPrice);
  if (date === null || lastPrice === null) return null;
  const tick: MarketTick = {
    date,
    open: readNumber(raw, names.open) ?? lastPrice,
    high: readNumber(raw, names.high) ?? lastPrice,
    low: readNumber(raw, names.low) ?? lastPrice,
    close: readNumber(raw, names.close) ?? lastPrice,
    volume: readNumber(raw, names.volume) ?? 0,
    last_price: lastPrice,
    prevClose: readPreviousClose(raw, lastPrice),
  };
  addQuoteFigures(tick, raw);
  return tick;
}
