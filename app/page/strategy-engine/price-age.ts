import type { StrategyContext } from '../../shared/strategy-context';
import { toMilliseconds } from '../../shared/value-readers';

/** On an older price no order goes out without the user. */
export const STALE_AFTER_SECONDS = 180;

/** How old the last price is, or null when nobody has told. `now` is in milliseconds since 1970. */
export function readPriceAgeSeconds({ realtime }: StrategyContext, now: number): number | null {
  const updated = toMilliseconds(realtime.updatedAt);
  return updated === null ? null : Math.max(0, Math.round((now - updated) / 1000));
}

export function isPriceCurrent(context: StrategyContext, now: number): boolean {
  const age = readPriceAgeSeconds(context, now) ?? 0;
  return context.realtime.isStreaming && age <= STALE_AFTER_SECONDS;
}
