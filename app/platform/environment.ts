/** Readers of numeric settings. Each takes the variable's text; a blank one counts as unset. */
import { isPort, toAmountOrNull } from '../shared/value-readers';
import { MAX_TIMER_MS } from './max-timer';

type NumberRule = (value: number) => boolean;

export const isPositive: NumberRule = (value) => value > 0;
export const isPositiveInteger: NumberRule = (value) => Number.isInteger(value) && value > 0;
export const isNonNegativeInteger: NumberRule = (value) => Number.isInteger(value) && value >= 0;

/** Returns `fallback` unless the text is a finite number that passes `rule`. */
export function readEnvNumber(
  text: string | undefined,
  fallback: number,
  rule: NumberRule = () => true,
): number {
  const value = toAmountOrNull(text);
  return value !== null && rule(value) ? value : fallback;
}

/** A positive timeout, capped at the longest delay that a timer supports. */
export function readEnvTimeoutMs(text: string | undefined, fallback: number): number {
  return Math.min(readEnvNumber(text, fallback, isPositive), MAX_TIMER_MS);
}

/** Returns null when the variable is unset, and throws when it holds no valid port. */
export function readEnvPort(name: string): number | null {
  const text = process.env[name];
  if (!text) return null;
  const port = Number(text);
  if (isPort(port)) return port;
  throw new Error(`${name} must be an integer port between 1 and 65535.`);
}
