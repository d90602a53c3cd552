import type { Request } from 'express';
import { parseCalendarDate } from '../shared/calendar-dates';
import { sendLongJson } from '../platform/long-json';
import { normalizeDateInput } from '../shared/date-inputs';
import { InvalidInputError, toApiErrorReply } from '../shared/errors';
import type { HistoricalBarsRequest } from '../shared/historical-bars';
import { etDateOf } from '../shared/market-time';
import { readText, toBooleanFlag, toFiniteNumberOrNull } from '../shared/value-readers';
import { historicalRangeLimit } from '../shared/historical-range-limit';
import { readTexts } from './read-texts';
import type { MarketDataRoute } from './route-context';

function readDates(
  query: Request['query'],
  barSize: string,
  today: string,
): { startDate: string; endDate: string } {
  if (!query['startDate'] || !query['endDate']) {
    throw new InvalidInputError('startDate and endDate are required in YYYY-MM-DD format.');
  }
  const startDate = normalizeDateInput(query['startDate']) ?? '';
  const endDate = normalizeDateInput(query['endDate']) ?? '';
  if (parseCalendarDate(startDate) === null || parseCalendarDate(endDate) === null) {
    throw new InvalidInputError('startDate and endDate must be valid dates in YYYY-MM-DD format.');
  }
  if (endDate < startDate) {
    throw new InvalidInputError('endDate must be the same as or after startDate.');
  }
  if (endDate > today) {
    throw new InvalidInputError(
      `Historical dates cannot be in the future. Select dates on or before ${today} ET.`,
    );
  }
  const { latestEndDate, label } = historicalRangeLimit(startDate, barSize);
  if (endDate > latestEndDate) {
    throw new InvalidInputError(
      `Historical date range for ${barSize} bars is limited to ${label}. ` +
        `endDate must be on or before ${latestEndDate}.`,
    );
  }
  return { startDate, endDate };
}

function readRequest({ params, query }: Request, today: string): HistoricalBarsRequest {
  const barSize = readText(query['barSize']) || '1 min';
  const clientId = toFiniteNumberOrNull(query['clientId']);
  return {
    ...readTexts(query, ['startTime', 'endTime', 'provider', 'profile', 'dataMode']),
    ...readDates(query, barSize, today),
    ...(clientId === null ? {} : { clientId }),
    symbol: (readText(params['symbol']) || readText(query['symbol']) || 'SOXL').toUpperCase(),
    barSize,
    whatToShow: readText(query['whatToShow']) || 'TRADES',
    extendedHours: toBooleanFlag(query['extendedHours']),
    forceRefresh: toBooleanFlag(query['forceRefresh']),
    allowBarSizeFallback: toBooleanFlag(query['allowBarSizeFallback']),
  };
}

/**
 * Returns the bars of a date range. Other programs on this machine use it too, without a user
 * session.
 */
export const handleHistoricalBars: MarketDataRoute = async (
  { router, now },
  request,
  reply,
  signal,
) => {
  let barsRequest: HistoricalBarsRequest;
  try {
    barsRequest = readRequest(request, etDateOf(now())!);
  } catch (error) {
    reply.status(400).json({ ...toApiErrorReply(error, 'Invalid request.'), data: [], count: 0 });
    return;
  }
  const payload = await router.getHistoricalBars(barsRequest, signal);
  await sendLongJson(reply.status(payload.success ? 200 : 409), payload);
};
