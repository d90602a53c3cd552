import { parseClock } from '../../../shared/market-time';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

/** "Flat at 15:55" means as long before the close as that, also before an early one. */
const LAST_SECONDS = 300;
/** A strategy waits so long after each order: what it buys at one trigger, it may sell at the next. */
const SECONDS_BETWEEN = 60;

function writeClock(seconds: number): string {
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const clock = parts.map((part) => String(part).padStart(2, '0')).join(':');
  return clock.replace(/(?<=:\d\d):00$/, '');
}

const secondsOf = (trigger: StrategyTrigger | null) =>
  typeof trigger?.at === 'string' ? parseClock(trigger.at) : null;

/**
 * Moves the triggers that would come after an early close before it, and others only where they would
 * change their order: what a strategy was to sell in the afternoon would otherwise wait for the next open.
 * Returns other days' schedules as they are.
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

  const moved = new Map<number | null, number>();
  let next = { usual: usualClose, moved: close };
  const times = spec.triggers.map(secondsOf).filter((time) => time !== null);
  for (const usual of times.sort((one, other) => other - one)) {
    if (usual > usualClose) continue;
    const beforeClose = close - Math.min(usualClose - usual, LAST_SECONDS);
    const beforeNext = next.moved - Math.min(next.usual - usual, SECONDS_BETWEEN);
    next = { usual, moved: Math.min(usual, beforeClose, beforeNext) };
    moved.set(usual, next.moved);
  }
  const triggers = spec.triggers.map((trigger: StrategyTrigger | null) => {
    const seconds = moved.get(secondsOf(trigger));
    return seconds === undefined ? trigger : { ...trigger, at: writeClock(seconds) };
  });
  return { ...spec, triggers: triggers as StrategyTrigger[] };
}
