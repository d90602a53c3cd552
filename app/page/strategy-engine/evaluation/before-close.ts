import { parseClock } from '../../../shared/market-time';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

/** "Flat at 15:55" means as long before the close as that, also before an early one. */
const LAST_SECONDS = 300;
/** What is sold "at the close", written as 16:00, has to reach the broker before it. */
const ORDER_SECONDS = 60;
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
 * Moves the triggers of the regular session before the close of this day, and others only where they would
 * change their order: what a strategy was to sell then would otherwise wait for the next open.
 */
export function placeBeforeClose(
  spec: StrategyScheduleSpec | undefined,
  { symbol, dateEt, canTrade }: { symbol: string; dateEt: string; canTrade: boolean },
): StrategyScheduleSpec | undefined {
  if (!Array.isArray(spec?.triggers) || isCryptoPair(symbol)) return spec;
  const usualClose = sessionMinutes.regularClose * 60;
  const close = regularCloseOn(dateEt) * 60;
  const leastSeconds = canTrade ? ORDER_SECONDS : 0;

  const moved = new Map<number | null, number>();
  let next = { usual: usualClose, moved: close };
  const times = spec.triggers.map(secondsOf).filter((time) => time !== null);
  for (const usual of times.sort((one, other) => other - one)) {
    if (usual > usualClose) continue;
    const before = Math.max(leastSeconds, Math.min(usualClose - usual, LAST_SECONDS));
    const beforeNext = next.moved - Math.min(next.usual - usual, SECONDS_BETWEEN);
    next = { usual, moved: Math.min(usual, close - before, beforeNext) };
    moved.set(usual, next.moved);
  }
  const triggers = spec.triggers.map((trigger: StrategyTrigger | null) => {
    const usual = secondsOf(trigger);
    const seconds = moved.get(usual) ?? usual;
    return seconds === usual ? trigger : { ...trigger, at: writeClock(seconds!) };
  });
  return { ...spec, triggers: triggers as StrategyTrigger[] };
}
