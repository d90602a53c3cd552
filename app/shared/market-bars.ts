export interface QuoteFigures {
  change?: number;
  changePercent?: number;
  /** In the data provider's own format. */
  marketHours?: unknown;
  afterHoursChange?: number;
  afterHoursChangePercent?: number;
  regularMarketPrice?: number;
  bid?: number;
  ask?: number;
  /** Traded so far in the regular session. */
  dayVolume?: number;
}

/** Open, high, low, close and volume of one interval. */
export interface MarketBar extends QuoteFigures {
  /** Start of the interval, ISO 8601 UTC with milliseconds. */
  date: string;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
  prevClose?: number;
}

/** One price update. */
export interface MarketTick extends Omit<MarketBar, 'prevClose'> {
  last_price: number;
  prevClose: number | null;
}

export interface BarAggregatorEvent {
  bar: MarketBar;
  /** The interval is over and the bar won't change any more. */
  isFinal: boolean;
}
