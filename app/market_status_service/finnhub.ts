import * as z from 'zod';
import { isWeekend } from '../shared/calendar-dates';
import type { MarketStatusReply } from '../shared/market-status';

/** The fields of the reply that depend on its source. */
export type TradingStatus = Pick<
  MarketStatusReply,
  'isOpen' | 'closed' | 'reason' | 'earlyClose' | 'warning'
>;

const text = z.string().nullish().catch(null);
const statusSchema = z.object({ isOpen: z.boolean().nullish().catch(null), holiday: text });
const holidaysSchema = z.object({
  data: z.array(z.object({ atDate: text, eventName: text, tradingHour: text })),
});

export interface FinnhubOptions {
  apiKey: string;
  timeoutMs: number;
  fetch: typeof globalThis.fetch;
}

/** Fetches the status from Finnhub, which includes unscheduled closures. Rejects when it fails. */
export async function askFinnhub(
  date: string,
  { apiKey, timeoutMs, fetch }: FinnhubOptions,
): Promise<TradingStatus> {
  async function ask<Answer>(resource: string, schema: z.ZodType<Answer>): Promise<Answer> {
    const query = new URLSearchParams({ exchange: 'US', token: apiKey });
    const response = await fetch(
      `https://finnhub.io/api/v1/stock/${resource}?${query.toString()}`,
      {
        signal: AbortSignal.timeout(timeoutMs),
      },
    );
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const { data, success } = schema.safeParse(await response.json());
    if (!success) throw new Error('unexpected answer');
    return data;
  }

  const [status, holidays] = await Promise.all([
    ask('market-status', statusSchema),
    // The holiday list is optional.
    ask('market-holiday', holidaysSchema).catch(() => ({ data: [] })),
  ]);
  const today = holidays.data.find(({ atDate }) => atDate === date);
  const holiday = today ? today.eventName || status.holiday || 'Holiday' : status.holiday;
  const earlyClose = today?.tradingHour?.includes('-13:00') ?? false;
  const weekend = isWeekend(date);
  return {
    isOpen: status.isOpen ?? false,
    closed: weekend || Boolean(holiday && !earlyClose),
    reason: holiday || (weekend ? 'Weekend' : null),
    earlyClose,
  };
}
