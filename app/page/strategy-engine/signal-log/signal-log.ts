/** The latest signals of the day, stored in the browser under one key per date in Eastern Time. */
import { etDateOf, etTimeOf } from '../../../shared/market-time';
import { listStoredKeys, readStored, removeStored, writeStored } from '../../foundation/store';

export type SignalSide = 'LONG' | 'SHORT';

export type SignalType =
  | 'CANDIDATE'
  | 'CONFIRMED'
  | 'INVALIDATED'
  | 'EXPIRED'
  | 'STRATEGY_ALERT'
  | 'STRATEGY_SIGNAL'
  | 'COPILOT_ALERT';

/** Optional fields of the different signal types. Amounts are prices. */
export interface SignalDetails {
  entry?: number | null;
  stop?: number | null;
  tp1?: number | null;
  vwap?: number | null;
  sweepPrice?: number | null;
  source?: string;
  strategyId?: string;
  strategyName?: string;
  alertId?: string;
  summary?: string;
  reason?: string;
  patternType?: string;
  patternName?: string;
  qualityScore?: number;
  /** Signals with a key that is already in the log are dropped. */
  dedupeKey?: string;
  /** Best price of a confirmed signal, and its time. */
  maxPrice?: number;
  maxPriceTime?: string;
  /** End of price tracking, in milliseconds since 1970. */
  trackingExpires?: number;
}

export interface SignalLogEntry extends SignalDetails {
  id: string;
  /** Milliseconds since 1970. */
  timestamp: number;
  /** HH:MM:SS, Eastern Time. */
  timeStr: string;
  symbol: string;
  /** A signal without a direction has `NEUTRAL` or similar. */
  side: SignalSide | (string & {});
  type: SignalType;
}

const MAX_ENTRIES = 20;

const keyOfToday = (prefix: string) => prefix + etDateOf(Date.now());

export function makeSignal(
  symbol: string,
  side: SignalLogEntry['side'],
  type: SignalType,
  details: SignalDetails = {},
): SignalLogEntry {
  const timestamp = Date.now();
  const random = Math.random().toString(36).slice(2, 11).padEnd(9, '0');
  const timeStr = etTimeOf(timestamp) ?? '';
  return { id: `${timestamp}-${random}`, timestamp, timeStr, symbol, side, type, ...details };
}

/** Adds a signal as the newest, unless it is a duplicate. */
export function addNewest(
  signals: readonly SignalLogEntry[],
  signal: SignalLogEntry,
): readonly SignalLogEntry[] {
  const { dedupeKey } = signal;
  if (dedupeKey && signals.some((known) => known.dedupeKey === dedupeKey)) return signals;
  return [signal, ...signals].slice(0, MAX_ENTRIES);
}

export function isTracked({ type, trackingExpires = 0 }: SignalLogEntry): boolean {
  return type === 'CONFIRMED' && trackingExpires > Date.now();
}

/**
 * Updates the best price of the symbol's tracked signals. Returns the same list if none changed.
 */
export function trackPrice(
  signals: readonly SignalLogEntry[],
  symbol: string,
  high: number,
  low: number,
): readonly SignalLogEntry[] {
  let hasChanged = false;
  const tracked = signals.map((signal) => {
    if (signal.symbol !== symbol || !isTracked(signal)) return signal;
    const farthest = signal.maxPrice ?? signal.entry ?? 0;
    const price = signal.side === 'SHORT' ? low : high;
    if (signal.side === 'SHORT' ? price >= farthest : price <= farthest) return signal;
    hasChanged = true;
    return { ...signal, maxPrice: price, maxPriceTime: etTimeOf(Date.now()) ?? '' };
  });
  return hasChanged ? tracked : signals;
}

export function readSignals(prefix: string): readonly SignalLogEntry[] {
  const stored = readStored(keyOfToday(prefix));
  return Array.isArray(stored) ? (stored as SignalLogEntry[]) : [];
}

/** Uses the current date's key, so that a page left open overnight continues on the new day. */
export function writeSignals(prefix: string, signals: readonly SignalLogEntry[]): void {
  writeStored(keyOfToday(prefix), signals);
}

export function removeOlderSignals(prefix: string): void {
  const today = keyOfToday(prefix);
  for (const key of listStoredKeys(prefix)) if (key !== today) removeStored(key);
}
