import { readText } from '../../../../shared/value-readers';
import { requestErrorMessage, type tradingApi } from '../../../foundation/api';
import { logger, rthEndTime, rthStartTime } from '../config';
import type { StudioControls, StudioState, StudioStore } from '../types';
import { isMultiDay, isSecondsBarSize } from './date-range';
import {
  buildHistoricalLoadError,
  buildPartialCoverageNotice,
  findRangeError,
} from './load-messages';
import { filterValidBars } from './valid-bars';

export type BarsApi = Pick<
  typeof tradingApi,
  'getHistoricalBarsForBacktest' | 'getTradingMonitorOhlc'
>;

type Loaded = Pick<StudioState, 'bars' | 'loadedInfo' | 'coverageNotice'>;

function clockWindow(controls: StudioControls): { startTime?: string; endTime?: string } {
  if (controls.rthOnly) return { startTime: rthStartTime, endTime: rthEndTime };
  if (!isSecondsBarSize(controls.barSize)) return {};
  return {
    startTime: controls.secondsWindowStart || undefined,
    endTime: controls.secondsWindowEnd || undefined,
  };
}

async function fetchBars(api: BarsApi, controls: StudioControls): Promise<Loaded> {
  const { symbol, startDate, endDate, barSize, rthOnly } = controls;
  const request = { barSize, extendedHours: !rthOnly, ...clockWindow(controls) };
  const info = { symbol, mode: 'historical', rthOnly } as const;

  if (!isMultiDay(controls)) {
    const reply = await api.getTradingMonitorOhlc(symbol, startDate, request);
    return {
      bars: filterValidBars(reply.data),
      loadedInfo: { ...info, barSize: reply.success ? reply.barSize : barSize },
      coverageNotice: null,
    };
  }
  const reply = await api.getHistoricalBarsForBacktest(symbol, { ...request, startDate, endDate });
  if (!reply.success) throw new Error(buildHistoricalLoadError(reply, controls));
  return {
    bars: filterValidBars(reply.data),
    loadedInfo: { ...info, barSize: readText(reply.request.barSize) || barSize },
    coverageNotice: buildPartialCoverageNotice(reply, startDate),
  };
}

/** Loads the chosen range. The bars on screen stay until the reply; a failure empties the chart. */
export async function loadHistoricalBars(
  store: StudioStore,
  api: BarsApi,
  controls: StudioControls,
): Promise<void> {
  const fail = (error: string) =>
    store.set({ bars: [], loadedInfo: null, coverageNotice: null, loading: false, error });

  const rangeError = findRangeError(controls);
  if (rangeError) return fail(rangeError);

  store.set({ loading: true, error: null, coverageNotice: null });
  try {
    store.set({ ...(await fetchBars(api, controls)), loading: false });
  } catch (error) {
    logger.error('Failed to load OHLC data', error);
    fail(requestErrorMessage(error, 'Unable to load price data. Please check symbol and date.'));
  }
}
