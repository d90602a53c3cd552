import type { MarketBar } from '../../../shared/market-bars';
import type { OhlcData } from '../../../shared/ohlc-data';
import { tradingApi, type DayChartRequest } from '../../foundation/api';
import { currentTradingDate, isMarketClosed, previousSessionDate } from '../market-day';
import { readHistory } from './read-bars';

export interface TradingDayBars {
  bars: MarketBar[];
  /** Includes the bar size that was served, and the provider. */
  reply: OhlcData;
}

async function fetchDay(
  symbol: string,
  date: string,
  request: DayChartRequest,
  previousClose?: number | null,
): Promise<TradingDayBars> {
  const reply = await tradingApi.getTradingMonitorOhlc(symbol, date, {
    extendedHours: true,
    ...request,
  });
  const bars = readHistory(reply, Infinity, previousClose);
  return { bars, reply: reply as OhlcData };
}

/**
 * Loads the symbol's trading day with extended hours: today, or the last session while the market
 * is closed. If that session has no bars, as after an unscheduled closure, loads the one before.
 */
export async function fetchTradingDay(
  symbol: string,
  request: DayChartRequest,
  previousClose?: number | null,
): Promise<TradingDayBars> {
  const date = currentTradingDate(symbol);
  const day = await fetchDay(symbol, date, request, previousClose);
  return day.bars.length === 0 && isMarketClosed(symbol)
    ? fetchDay(symbol, previousSessionDate(date), request)
    : day;
}
