import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { pairDayStart } from '../../shared/pair-day';
import { etDateOf } from '../../shared/market-time';
import type { HistoricalBarsSource } from '../types';

const logger = createLogger('MarketData', 'Stream');

const RETRY_MS = 60_000;

/** Knows the price at which a crypto pair's day began, which takes the place of a previous close. */
export class CryptoDay {
  private date: string | null = null;
  private start: number | null = null;
  private lastPrice: number | null = null;
  private isLoaded = false;
  private askedAt = -Infinity;

  constructor(
    private readonly symbol: string,
    private readonly history: HistoricalBarsSource,
  ) {}

  /** Returns null until it is known. */
  findStart(price: number, time: string): number | null {
    const date = etDateOf(time)!;
    if (this.date === null || this.date < date) {
      // Until the history has one. After a sleep, the day's first price here may be hours into it.
      this.start = this.lastPrice;
      [this.date, this.isLoaded, this.askedAt] = [date, false, -Infinity];
    }
    this.lastPrice = price;
    if (!this.isLoaded && performance.now() - this.askedAt > RETRY_MS) {
      this.askedAt = performance.now();
      void this.load(this.date);
    }
    return this.start;
  }

  private async load(date: string): Promise<void> {
    const { symbol } = this;
    const request = { symbol, startDate: date, endDate: date, barSize: '5 mins' };
    try {
      const { data } = await this.history.getHistoricalBars({ ...request, extendedHours: true });
      const start = pairDayStart(data);
      if (start === null || this.date !== date) return;
      this.start = start;
      this.isLoaded = true;
    } catch (error) {
      logger.warn(`No first price of the day for ${symbol}: ${errorMessage(error, 'unknown')}`);
    }
  }
}
