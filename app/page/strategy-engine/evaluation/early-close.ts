import { parseClock } from '../../../shared/market-time';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

/** "Flat at 15:55" means as long before the close as that, also before an early one. */
const LAST_SECONDS = 300;
/** Before the last minutes, each half hour of the lost afternoon becomes a minute. */
const SHORTENING = 30;

function writeClock(seconds: number): string {
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const clock = parts.map((part) => String(part).padStart(2, '0')).join(':');
  return clock.replace(/(?<=:\d\d):00$/, '');
}

/**
 * Moves the triggers that would come after an early close to the last minutes before it, in their order:
 * what a strategy was to sell in the afternoon would otherwise wait for the next open. Returns other
 * days' schedules as they are.
 */
export function followEarlyClose(
  spec: StrategyScheduleSpec | undefined,
  symbol: string,
  dateEt: string,
): StrategyScheduleSpec | undefined {
  if (!Array.isArray(spec?.triggers) || isCryptoPair(symbol)) return spec;
  const usualClose = sessionMinutes.regularClose * 60;
  const close = regularCloseOn(dateEt) * 60;
  if (close === usualClose) return spec;

  function move(trigger: StrategyTrigger | null): StrategyTrigger | null {
    const seconds = typeof trigger?.at === 'string' ? parseClock(trigger.at) : null;
    if (!trigger || seconds === null || seconds < close || seconds > usualClose) return trigger;
    const left = usualClose - seconds;
    const before = Math.min(left, LAST_SECONDS + Math.round(left / SHORTENING));
    return { ...trigger, at: writeClock(close - before) };
  }
  return { ...spec, triggers: spec.triggers.map(move) as StrategyTrigger[] };
}
