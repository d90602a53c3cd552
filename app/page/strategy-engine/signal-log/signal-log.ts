/** The day's last signals, kept in the browser under a key for each date in Eastern Time. */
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

/** What the kinds of signals tell beside their symbol and side. Amounts are prices. */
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
  /** A second signal with the same key isn't logged. */
  dedupeKey?: string;
  /** How far the price has gone for a confirmed signal, and when. */
  maxPrice?: number;
  maxPriceTime?: string;
  /** Until then it is followed. Milliseconds since 1970. */
  trackingExpires?: number;
}

export interface SignalLogEntry extends SignalDetails {
  id: string;
  /** Milliseconds since 1970. */
  timestamp: number;
  /** HH:MM:SS, Eastern Time. */
  timeStr: string;
  symbol: string;
  /** `NEUTRAL` and the like for a signal without direction. */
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

/** The newest first. */
export function putFirst(
  signals: readonly SignalLogEntry[],
  signal: SignalLogEntry,
): readonly SignalLogEntry[] {
  const { dedupeKey } = signal;
  if (dedupeKey && signals.some((known) => known.dedupeKey === dedupeKey)) return signals;
  return [signal, ...signals].slice(0, MAX_ENTRIES);
}

export function isFollowed({ type, trackingExpires = 0 }: SignalLogEntry): boolean {
  return type === 'CONFIRMED' && trackingExpires > Date.now();
}

/** Notes how far the price went for the symbol's followed signals. The same list when not farther. */
export function followPrice(
  signals: readonly SignalLogEntry[],
  symbol: string,
  high: number,
  low: number,
): readonly SignalLogEntry[] {
  let isMoved = false;
  const followed = signals.map((signal) => {
    if (signal.symbol !== symbol || !isFollowed(signal)) return signal;
    const farthest = signal.maxPrice ?? signal.entry ?? 0;
    const price = signal.side === 'SHORT' ? low : high;
    if (signal.side === 'SHORT' ? price >= farthest : price <= farthest) return signal;
    isMoved = true;
    return { ...signal, maxPrice: price, maxPriceTime: etTimeOf(Date.now()) ?? '' };
  });
  return isMoved ? followed : signals;
}

export function readSignals(prefix: string): readonly SignalLogEntry[] {
  const stored = readStored(keyOfToday(prefix));
  return Array.isArray(stored) ? (stored as SignalLogEntry[]) : [];
}

/** Uses the current date's key, so that a page left open overnight continues in the new day. */
export function writeSignals(prefix: string, signals: readonly SignalLogEntry[]): void {
  writeStored(keyOfToday(prefix), signals);
}

export function removeOlderSignals(prefix: string): void {
  const today = keyOfToday(prefix);
  for (const key of listStoredKeys(prefix)) if (key !== today) removeStored(key);
}
