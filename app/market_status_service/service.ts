/** Whether the US stock market is open today, from Finnhub or an offline calendar. */
import type { Express } from 'express';
import { isWeekend, weekdayOf } from '../shared/calendar-dates';
import { errorMessage, toApiErrorReply } from '../shared/errors';
import type { MarketStatusReply } from '../shared/market-status';
import { etDateOf } from '../shared/market-time';
import { marketHoliday } from '../shared/trading-calendar';
import { readMarketStatusSettings } from './config';
import { askFinnhub, type TradingStatus } from './finnhub';

const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

/** Covers weekends and scheduled holidays, but not unscheduled closures or early closes. */
function askCalendar(date: string): TradingStatus {
  const reason = isWeekend(date) ? 'Weekend' : marketHoliday(date);
  return { isOpen: reason === null, closed: reason !== null, reason, earlyClose: false };
}

export interface MarketStatusOptions {
  fetch?: typeof globalThis.fetch;
  now?: () => number;
}

export function createMarketStatusService({
  fetch = globalThis.fetch,
  now = Date.now,
}: MarketStatusOptions = {}) {
  let latest: MarketStatusReply | null = null;

  async function askSources(
    date: string,
  ): Promise<TradingStatus & Pick<MarketStatusReply, 'source'>> {
    const { finnhubApiKey: apiKey, timeoutMs } = readMarketStatusSettings();
    if (!apiKey) return { source: 'offline', ...askCalendar(date) };
    try {
      return { source: 'finnhub', ...(await askFinnhub(date, { apiKey, timeoutMs, fetch })) };
    } catch (error) {
      const reason = errorMessage(error, 'unknown reason');
      const warning = `Finnhub unavailable (${reason}); used offline calendar`;
      return { source: 'offline-fallback', ...askCalendar(date), warning };
    }
  }

  /** Caches the first result of each ET day. `force` fetches a new one. */
  return async function getMarketStatusToday({ force = false } = {}): Promise<MarketStatusReply> {
    const date = etDateOf(now())!;
    if (!force && latest?.date === date) return { ...latest, cached: true };
    const { source, ...status } = await askSources(date);
    latest = {
      success: true,
      date,
      weekday: weekdays[weekdayOf(date)]!,
      source,
      checkedAt: new Date(now()).toISOString(),
      ...status,
      cached: false,
    };
    return latest;
  };
}

export function registerMarketStatusRoute(
  application: Express,
  getMarketStatusToday = createMarketStatusService(),
): void {
  application.get('/api/market-status', async ({ query }, reply) => {
    try {
      const force = query['force'] === '1' || query['force'] === 'true';
      reply.json(await getMarketStatusToday({ force }));
    } catch (error) {
      reply.status(500).json(toApiErrorReply(error, 'The market status is unknown.'));
    }
  });
}
