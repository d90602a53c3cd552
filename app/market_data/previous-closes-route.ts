import { parseCalendarDate } from '../shared/calendar-dates';
import { normalizeDateInput } from '../shared/date-inputs';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { errorMessage, InvalidInputError, toApiErrorReply } from '../shared/errors';
import { etDateOf } from '../shared/market-time';
import { normalizeSymbolList } from '../shared/symbols';
import { readRecord, readText, toBooleanFlag } from '../shared/value-readers';
import { readTexts } from './read-texts';
import type { MarketDataRoute } from './route-context';

const logger = createLogger('MarketData');

function readBody(body: Record<string, unknown>, today: string) {
  if (!Array.isArray(body['symbols']) || body['symbols'].length === 0) {
    throw new InvalidInputError('symbols array is required');
  }
  const texts = body['symbols'].filter((symbol) => typeof symbol === 'string');
  const symbols = normalizeSymbolList(texts);
  if (symbols.length === 0) throw new InvalidInputError('No valid symbols were provided');
  const date = normalizeDateInput(body['date']) ?? today;
  if (parseCalendarDate(date) === null) {
    throw new InvalidInputError('date must be a valid date in YYYY-MM-DD format.');
  }
  return { symbols, date };
}

/** Returns the last close of one day for a list of symbols, which are fetched one at a time. */
export const handlePreviousCloses: MarketDataRoute = async (context, request, reply, signal) => {
  const body = readRecord(request.body);
  const { router, now } = context;
  try {
    const { symbols, date } = readBody(body, etDateOf(now())!);
    const barSize = readText(body['barSize']) || '1 day';
    const data: Record<string, { close: number; barDate: string; barCount: number }> = {};
    const errors: Record<string, string> = {};
    const warnings: Record<string, string[]> = {};

    for (const symbol of symbols) {
      const payload = await router.getHistoricalBars(
        {
          ...readTexts(body, ['startTime', 'endTime']),
          symbol,
          startDate: date,
          endDate: date,
          barSize,
          extendedHours: toBooleanFlag(body['extendedHours']),
          whatToShow: 'TRADES',
        },
        signal,
      );
      const notes = [...payload.warnings];
      const lastBar = payload.data.at(-1);
      if (lastBar) {
        const { close, date: barDate } = lastBar;
        data[symbol] = { close, barDate, barCount: payload.data.length };
      } else {
        const reason = 'No data returned for requested date';
        notes.push(reason);
        errors[symbol] = payload.error || reason;
      }
      if (notes.length > 0) warnings[symbol] = notes;
    }

    const hasErrors = Object.keys(errors).length > 0;
    reply.json({
      success: !hasErrors,
      date,
      barSize,
      duration: readText(body['duration']) || '1 D',
      requestedSymbols: symbols,
      data,
      ...(hasErrors ? { errors } : {}),
      ...(Object.keys(warnings).length > 0 ? { warnings } : {}),
      timestamp: new Date(now()).toISOString(),
    });
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof InvalidInputError) {
      reply.status(400).json(toApiErrorReply(error, ''));
      return;
    }
    const details = errorMessage(error, 'Unknown error');
    sendFailure(reply, error, {
      logger,
      title: 'Error fetching previous closes:',
      status: 500,
      body: { error: 'Failed to fetch previous closes', details, data: {} },
    });
  }
};
