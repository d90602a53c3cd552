/*
 * Turns a request for historical bars into the framed reply of the Gateway, or into an error
 * message. The checks run in a fixed order: format, pacing, symbol, then data. A malformed request
 * therefore does not count towards the pacing limits, while one for an unknown symbol does. The
 * list of recent requests belongs to one createHistory call and is shared by everyone who uses the
 * function it returns.
 */
import { addDays } from '../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../app/shared/market-time';
import { isTradingDay } from '../../app/shared/trading-calendar';
import { encodeFrame } from './frames';
import type { Market } from './market';
import { message } from './messages';

const secondMs = 1000;
const dayMs = 86_400 * secondMs;
const unitsMs: Record<string, number> = {
  sec: secondMs,
  min: 60 * secondMs,
  hour: 3600 * secondMs,
  day: dayMs,
  week: 7 * dayMs,
  month: 30 * dayMs,
};
/**
 * Days are missing here because a duration in D counts trading days, in startOfDays.
 */
const spansMs: Record<string, number> = {
  S: secondMs,
  W: 7 * dayMs,
  M: 30 * dayMs,
  Y: 365 * dayMs,
};

export interface HistoryRequest {
  reqId: string;
  symbol: string;
  endTime: string;
  barSize: string;
  duration: string;
  useRth: string;
}

/** As in 20260302-21:00:00, in UTC. */
const stamp = (at: number) =>
  new Date(at).toISOString().slice(0, 19).replaceAll('-', '').replace('T', '-');

/** An empty string means now. */
function readEnd(text: string, now: number): number {
  // Text that does not begin with a full date and time also falls back to now.
  const [, year, month, day, time] = /^(\d{4})(\d\d)(\d\d)[- ](\d\d:\d\d:\d\d)/.exec(text) ?? [];
  return year ? Date.parse(`${year}-${month}-${day}T${time}Z`) : now;
}

/** Counts trading days, including the one in which the period ends. */
function startOfDays(end: number, days: number): number {
  // An end at exactly midnight still belongs to the day before, hence the millisecond less.
  let date = etDateOf(end - 1)!;
  for (let left = days; ; date = addDays(date, -1)) {
    // For 2 days ending on a Monday, Monday leaves 1, Sunday and Saturday are passed over, and
    // Friday leaves 0 and is the start. A length of 0 acts like 1.
    if (isTradingDay(date) && --left <= 0) return etToInstant(date)!;
  }
}

/**
 * Pacing limits for bars below a minute: 60 requests in 10 minutes, and no identical one within 15
 * s.
 */
export function createHistory(market: Market, now: () => number) {
  let sent: { at: number; key: string }[] = [];

  function isInTime(request: HistoryRequest, at: number): boolean {
    const key = JSON.stringify(request);
    // A refused request is not added below, so repeating it does not prolong the wait.
    sent = sent.filter((one) => at - one.at < 600 * secondMs);
    if (sent.length >= 60 || sent.some((one) => one.key === key && at - one.at < 15 * secondMs)) {
      return false;
    }
    sent.push({ at, key });
    return true;
  }

  return function answer(request: HistoryRequest): Buffer {
    const { reqId, symbol, endTime, barSize, duration, useRth } = request;
    const refuse = (text: string) =>
      message('error', {
        reqId,
        code: 162,
        message: `Historical Market Data Service error message:${text}`,
      });
    const at = now();
    // If the text does not match, unit stays empty, barMs becomes 0 and the request is refused as
    // invalid.
    const [, count = '1', unit = ''] =
      /^(\d+) (sec|min|hour|day|week|month)s?$/.exec(barSize) ?? [];
    const [, length = '1', span = ''] = /^(\d+) ([SDWMY])$/.exec(duration) ?? [];
    const barMs = Number(count) * (unitsMs[unit] ?? 0);
    if (!barMs || !span) {
      return message('error', { reqId, code: 321, message: 'Error validating request' });
    }
    // The reqId is blanked because the same question under a new id still counts as identical.
    if (barMs < unitsMs['min']! && !isInTime({ ...request, reqId: '' }, at)) {
      return refuse('Historical data request pacing violation');
    }
    // The quote serves only to find out whether the symbol is known; this also turns away
    // currencies, which have no quote here.
    if (!market.quote(symbol, at)) {
      const text = 'No security definition has been found for the request';
      return message('error', { reqId, code: 200, message: text });
    }
    const end = readEnd(endTime, at);
    const start =
      span === 'D' ? startOfDays(end, Number(length)) : end - Number(length) * spansMs[span]!;
    const bars = market.bars(symbol, start, end, barMs, useRth === '1');
    if (!bars.length) return refuse(`HMDS query returned no data: ${symbol}@SMART Trades`);
    // Bars of a day or longer carry a date such as 20260302, shorter ones the seconds since 1970.
    const timeOf = (startsAt: number) =>
      barMs >= dayMs ? etDateOf(startsAt)!.replaceAll('-', '') : startsAt / secondMs;
    // Each bar becomes eight fields in one flat list. The trade count is derived as one per 100
    // shares, rounded up, so a volume of 250 gives 3.
    const rows = bars.flatMap(({ startsAt, open, high, low, close, volume }) => {
      const average = (high + low + close) / 3;
      const tradeCount = Math.ceil(volume / 100);
      return [timeOf(startsAt), open, high, low, close, volume, average, tradeCount];
    });
    // The number of bars precedes the rows, as the flat list has no other separation between them.
    return encodeFrame([17, reqId, stamp(start), stamp(end), bars.length, ...rows]);
  };
}
