import { useEffect, useState } from 'react';
import { addDays } from '../../../../shared/calendar-dates';
import { isDayMissingBetween } from '../../../../shared/historical-bars';
import { pairDayStart } from '../../../../shared/pair-day';
import { etDateOf } from '../../../../shared/market-time';
import { isCryptoPair } from '../../../../shared/symbols';
import { logger, rthEndTime, rthStartTime } from '../config';
import type { BarsApi } from '../state/historical-load';
import { filterValidBars } from '../state/valid-bars';
import type { LoadedChartInfo } from '../types';

/** Days to look back: more than any run of weekends and holidays. */
const LOOKBACK_DAYS = 14;

export type PreviousCloseState = { close: number; date: string } | 'loading' | 'unavailable';

async function loadDayStart(
  api: BarsApi,
  symbol: string,
  date: string,
): Promise<PreviousCloseState> {
  const reply = await api.getHistoricalBarsForBacktest(symbol, {
    startDate: date,
    endDate: date,
    barSize: '5 mins',
  });
  const close = pairDayStart(filterValidBars(reply.data));
  return close === null ? 'unavailable' : { close, date };
}

async function loadPreviousClose(
  api: BarsApi,
  symbol: string,
  sessionDate: string,
): Promise<PreviousCloseState> {
  try {
    if (isCryptoPair(symbol)) return await loadDayStart(api, symbol, sessionDate);
    const reply = await api.getHistoricalBarsForBacktest(symbol, {
      startDate: addDays(sessionDate, -LOOKBACK_DAYS),
      endDate: addDays(sessionDate, -1),
      barSize: '1 day',
      extendedHours: false,
      startTime: rthStartTime,
      endTime: rthEndTime,
    });
    const bar = filterValidBars(reply.data).findLast(({ date }) => etDateOf(date)! < sessionDate);
    if (!bar || bar.close <= 0) return 'unavailable';
    const date = etDateOf(bar.date)!;
    const isOlder = isDayMissingBetween(date, sessionDate, reply.cache?.missingDates);
    return isOlder ? 'unavailable' : { close: bar.close, date };
  } catch (error) {
    logger.warn('Failed to load previous close for chart insight panel', error);
    return 'unavailable';
  }
}

/** The price that the day's change counts from, fetched again after each load. */
export function usePreviousClose(
  api: BarsApi,
  loadedInfo: LoadedChartInfo,
  sessionDate: string,
): PreviousCloseState {
  const key = `${loadedInfo.symbol} ${sessionDate}`;
  const [result, setResult] = useState<{ key: string; state: PreviousCloseState }>();
  useEffect(() => {
    let isCurrent = true;
    void loadPreviousClose(api, loadedInfo.symbol, sessionDate).then((state) => {
      if (isCurrent) setResult({ key, state });
    });
    return () => {
      isCurrent = false;
    };
  }, [api, loadedInfo, sessionDate, key]);
  return result?.key === key ? result.state : 'loading';
}
