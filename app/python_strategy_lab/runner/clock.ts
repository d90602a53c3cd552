/** When a deployed strategy is due, by the ET clock. Times are milliseconds since 1970. */
import { etDateOf, etMinutesOfDay, etSecondsOfDay, etTimeOf } from '../../shared/market-time';
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { isRecent } from '../../shared/recency';
import { isCryptoPair } from '../../shared/symbols';
import { readList, readText, toMilliseconds } from '../../shared/value-readers';
import { isDailyBar, readSessionMinutes } from '../../shared/session-window';
import {
  isRegularSession,
  isTradingDay,
  regularCloseOn,
  sessionMinutes,
} from '../../shared/trading-calendar';
import type { DeployedStrategy } from '../types';

const SIGNAL_GRACE_DEFAULT_SECS = 30;
/** A fire time this near is the one whose timer has just run. */
const MIN_FIRE_DELAY_MS = 20;

type Params = PythonStrategyMeta['params'];
type Scheduled = Pick<DeployedStrategy, 'symbol' | 'params'>;

/** Pairs such as BTC-USD trade on weekends and holidays too. */
const isDayOff = ({ symbol }: Pick<DeployedStrategy, 'symbol'>, now: number) =>
  !isTradingDay(etDateOf(now)!) && !isCryptoPair(symbol ?? '');

export const isMarketOpen = ({ symbol }: Pick<DeployedStrategy, 'symbol'>, now = Date.now()) =>
  isCryptoPair(symbol ?? '') || isRegularSession(now);

function intInRange(value: unknown, min: number, max: number): number | null {
  const number = typeof value === 'object' && value !== null ? NaN : Number(value);
  return Number.isInteger(number) && number >= min && number <= max ? number : null;
}

/** A bar's date as HH:MM, for log lines. */
export function etHhmm(date: string): string {
  return etTimeOf(date)?.slice(0, 5) ?? date.slice(11, 16);
}

/**
 * Both ends are included, to the minute, because the last bar closes with the session. A window that
 * starts after its end spans midnight; one that ends with the regular session also does on half days.
 */
export function withinSession(strategy: DeployedStrategy, now = Date.now()): boolean {
  const { sessionStart, sessionEnd, barSize } = strategy.deployment;
  const isPair = isCryptoPair(strategy.symbol ?? '');
  const window = readSessionMinutes(sessionStart, sessionEnd);
  const minutes = etMinutesOfDay(now)!;
  const endsLater = isPair || window.end > sessionMinutes.regularClose;
  const end = endsLater ? window.end : Math.min(window.end, regularCloseOn(etDateOf(now)!));
  const [hasStarted, hasNotEnded] = [minutes >= window.start, minutes <= end];
  const isInWindow =
    window.start <= window.end ? hasStarted && hasNotEnded : hasStarted || hasNotEnded;
  if (!isInWindow || isDayOff(strategy, now)) return false;
  // The decision on a daily bar is for the next open.
  return !isDailyBar(barSize) || isMarketOpen(strategy, now);
}

export function shouldSkipCadence(
  lastTickAt: string | null,
  evaluateEverySecs: number,
  now = Date.now(),
): boolean {
  const last = toMilliseconds(lastTickAt);
  if (last === null || !(evaluateEverySecs > 0)) return false;
  if (evaluateEverySecs <= 1) return Math.floor(now / 1000) === Math.floor(last / 1000);
  return isRecent(last, evaluateEverySecs * 1000, now);
}

export function allowsSameBarEvaluation(params: Params): boolean {
  return intInRange(params['signal_second'], 0, 59) !== null;
}

function toSecondsOfDay(hour: unknown, minute: unknown, second: unknown): number | null {
  const [h, m, s] = [intInRange(hour, 0, 23), intInRange(minute, 0, 59), intInRange(second, 0, 59)];
  return h === null || m === null || s === null ? null : h * 3600 + m * 60 + s;
}

function parseClockString(value: unknown): number | null {
  const [hour, minute, second = 0] = readText(value).split(':');
  return toSecondsOfDay(hour, minute, second);
}

/** The exact times at which a strategy asks to be evaluated, in seconds since ET midnight. */
function scheduledSignalTimes(params: Params): number[] {
  const second = intInRange(params['signal_second'], 0, 59) ?? 0;
  return [
    ...readList(params['signal_times']).map(parseClockString),
    toSecondsOfDay(params['signal_hour'], params['signal_minute'], second),
  ].filter((time) => time !== null);
}

export function isWithinScheduledFireWindow(strategy: Scheduled, now = Date.now()): boolean {
  const { params } = strategy;
  const grace = intInRange(params['signal_grace_seconds'], 0, 3600) ?? SIGNAL_GRACE_DEFAULT_SECS;
  const seconds = etSecondsOfDay(now)!;
  const isOpen = (time: number) => seconds >= time && seconds <= time + grace;
  return !isDayOff(strategy, now) && scheduledSignalTimes(params).some(isOpen);
}

/** Returns null when no fire time is left on this ET day. */
export function msUntilNextScheduledFire(
  deployments: Scheduled[],
  now = Date.now(),
): number | null {
  const msOfDay = etSecondsOfDay(now)! * 1000 + (now % 1000);
  const delays = deployments
    .filter((strategy) => !isDayOff(strategy, now))
    .flatMap(({ params }) => scheduledSignalTimes(params))
    .map((time) => time * 1000 - msOfDay)
    .filter((delay) => delay > MIN_FIRE_DELAY_MS);
  return delays.length > 0 ? Math.min(...delays) : null;
}
