import { addDays } from '../../../../shared/calendar-dates';
import type { HistoricalBarsPayload } from '../../../../shared/historical-bars';
import { historicalRangeLimit } from '../../../../shared/historical-range-limit';
import { etDateOf } from '../../../../shared/market-time';
import { isTradingDay } from '../../../../shared/trading-calendar';
import { readText } from '../../../../shared/value-readers';
import type { CoverageNotice, StudioControls } from '../types';
import { describeRange, isCalendarDate } from './date-range';

/** A rejected request's reply has only the reason. */
type Reply = Partial<HistoricalBarsPayload>;
type Request = Pick<StudioControls, 'symbol' | 'startDate' | 'endDate' | 'barSize' | 'rthOnly'>;

const MAX_NAMED_DAYS = 3;

/** Explains days that are missing because their source no longer has them; else empty. */
function explainAge({ warnings = [] }: Reply): string {
  const [, days] = /within the last (\d+) days/i.exec(warnings.join('\n')) ?? [];
  return days ? ` Their source has them for the last ${days} days only.` : '';
}

const countMissingDates = (reply: Reply) => reply.cache?.missingDates?.length ?? 0;

/** A range that starts on a weekend or holiday isn't incomplete if its bars start later. */
function firstTradingDay(date: string): string {
  return isTradingDay(date) ? date : firstTradingDay(addDays(date, 1));
}

/** Returns why the range can't be requested, or null. */
export function findRangeError({ startDate, endDate, barSize }: Request): string | null {
  if (![startDate, endDate].every(isCalendarDate)) return 'Enter both dates as dd/MM/yyyy.';
  if (endDate < startDate) return 'End date must be the same as or after start date.';
  const { latestEndDate, label } = historicalRangeLimit(startDate, barSize);
  if (endDate <= latestEndDate) return null;
  return `Date range for ${barSize} bars is limited to ${label}. Select an end date on or before ${latestEndDate}.`;
}

export function buildHistoricalLoadError(reply: Reply, request: Request): string {
  const { symbol, barSize, rthOnly } = request;
  const { warnings = [] } = reply;
  const range = describeRange(request);
  const age = explainAge(reply);
  if (countMissingDates(reply) > 0 || age) {
    return `No ${barSize} ${rthOnly ? 'RTH ' : ''}bars are available for ${symbol} from ${range}.${age} Try a newer range, cached data, or a higher timeframe.`;
  }
  return (
    reply.error ||
    warnings.join('; ') ||
    `Unable to load ${barSize} bars for ${symbol} from ${range}.`
  );
}

export function buildPartialCoverageNotice(reply: Reply, startDate: string): CoverageNotice | null {
  const first = etDateOf(reply.coverage?.firstBar);
  const last = etDateOf(reply.coverage?.lastBar);
  const missing = countMissingDates(reply);
  const startsLate = first !== null && first > firstTradingDay(startDate);
  if (!reply.data?.length || (missing === 0 && !startsLate)) return null;

  const barSize = readText(reply.request?.barSize) || 'historical';
  const span = first && last ? `${first} to ${last}` : 'the available cached range';
  const lost =
    missing > 0
      ? `${missing} requested trading ${missing === 1 ? 'day' : 'days'}`
      : 'Earlier requested bars';
  const names = missing > 0 && missing <= MAX_NAMED_DAYS ? reply.cache?.missingDates : null;
  return {
    title: 'Partial historical coverage',
    detail: `Showing ${barSize} bars from ${span}. ${lost} could not be loaded${names ? `: ${names.join(', ')}` : ''}.${explainAge(reply)}`,
  };
}
