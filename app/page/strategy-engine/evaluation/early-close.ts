import { parseClock } from '../../../shared/market-time';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

/** A trigger from here on is timed by the close: "flat at 15:55" means five minutes before it. */
const LAST_HOUR = sessionMinutes.regularClose - 60;

function writeClock(seconds: number): string {
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const clock = parts.map((part) => String(part).padStart(2, '0')).join(':');
  return clock.replace(/(?<=:\d\d):00$/, '');
}

/**
 * Moves the triggers of the last hour to the same time before an early close. Returns other days'
 * schedules as they are.
 */
export function followEarlyClose(
  spec: StrategyScheduleSpec | undefined,
  symbol: string,
  dateEt: string,
): StrategyScheduleSpec | undefined {
  if (!Array.isArray(spec?.triggers) || isCryptoPair(symbol)) return spec;
  const earlyBy = sessionMinutes.regularClose - regularCloseOn(dateEt);
  if (earlyBy === 0) return spec;

  function move(trigger: StrategyTrigger | null): StrategyTrigger | null {
    const seconds = typeof trigger?.at === 'string' ? parseClock(trigger.at) : null;
    const isTimedByClose =
      seconds !== null && seconds >= LAST_HOUR * 60 && seconds <= sessionMinutes.regularClose * 60;
    return trigger && isTimedByClose
      ? { ...trigger, at: writeClock(seconds - earlyBy * 60) }
      : trigger;
  }
  return { ...spec, triggers: spec.triggers.map(move) as StrategyTrigger[] };
}
