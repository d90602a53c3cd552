import { useEffect, useState } from 'react';
import { addDays } from '../../../shared/calendar-dates';
import { AppError, errorMessage } from '../../../shared/errors';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf } from '../../../shared/market-time';
import { latestTradingDay } from '../../../shared/trading-calendar';
import { readPastBars, tradingApi } from '../../foundation/api';
import { barsOfLastDay, type priceChartRanges } from '../../foundation/stock-analysis';
import { repairBarSpikes } from '../../foundation/bar-repair';

type PriceRange = (typeof priceChartRanges)[number];

async function loadPriceBars(
  symbol: string,
  { key, daysBack, barSize }: PriceRange,
  extendedHours: boolean,
): Promise<MarketBar[]> {
  const endDate = etDateOf(Date.now())!;
  const rangeStart =
    daysBack === 'ytd' ? `${endDate.slice(0, 4)}-01-01` : addDays(endDate, -daysBack);
  // On a Sunday or after a holiday, a short range would contain no session. 1D shows the session
  // before until today's first trade.
  const lastSession = latestTradingDay(key === '1D' ? addDays(endDate, -1) : endDate);
  const startDate = lastSession < rangeStart ? lastSession : rangeStart;
  const request = { startDate, endDate, barSize, extendedHours };
  const reply = await tradingApi.getHistoricalBarsForBacktest(symbol, request);
  const bars = repairBarSpikes(readPastBars(reply));
  if (key === '1D') return barsOfLastDay(bars);
  const firstDay = etDateOf(bars[0]?.date) ?? '';
  const isCutOff = reply.cache?.missingDates?.some((date) => date < firstDay);
  // The cached rest would pass for the whole range, with a change and a high of its own.
  if (isCutOff) throw new AppError(reply.warnings.join(' '));
  return bars;
}

interface LoadedBars {
  /** Identifies the request that produced this result. */
  requestKey: string;
  symbol: string;
  bars: MarketBar[];
  isIntraday: boolean;
  error: string | null;
}

const NO_BARS: MarketBar[] = [];

/** Loads a range of bars. The symbol's previous bars stay until the new ones arrive. */
export function usePriceBars(symbol: string | null, range: PriceRange, extendedHours: boolean) {
  const [loaded, setLoaded] = useState<LoadedBars | null>(null);
  const [refreshCount, setRefreshCount] = useState(0);
  const requestKey = [symbol, range.key, extendedHours, refreshCount].join();

  useEffect(() => {
    if (!symbol) return;
    let isLatest = true;
    const finish = (bars: MarketBar[], error: string | null) => {
      const isIntraday = range.barSize !== '1 day';
      if (isLatest) setLoaded({ requestKey, symbol, bars, isIntraday, error });
    };
    loadPriceBars(symbol, range, extendedHours).then(
      (bars) => finish(bars, null),
      (error: unknown) => finish([], errorMessage(error, 'Failed to load data')),
    );
    return () => {
      isLatest = false;
    };
  }, [symbol, range, extendedHours, requestKey]);

  const isCurrent = loaded?.requestKey === requestKey;
  return {
    bars: loaded?.symbol === symbol ? loaded.bars : NO_BARS,
    isIntraday: loaded?.isIntraday ?? true,
    isLoading: Boolean(symbol) && !isCurrent,
    error: isCurrent ? loaded.error : null,
    refresh: () => setRefreshCount((count) => count + 1),
  };
}
