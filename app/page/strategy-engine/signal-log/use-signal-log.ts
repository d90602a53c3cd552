/*
 * Keeps the signal log in React state and mirrors it to browser storage. The first render reads
 * today's entries; afterwards each new list is written back by an effect, so state leads and
 * storage follows. Changes are functional updates built on the pure list functions of
 * `signal-log`, and those return the same list when nothing changed, which spares a render and a
 * write. The operations keep their identity for the life of the component, while the lookups are
 * rebuilt with each new list.
 */
import { useEffect, useMemo, useState } from 'react';
import {
  trackPrice,
  isTracked,
  makeSignal,
  addNewest,
  readSignals,
  removeOlderSignals,
  writeSignals,
  type SignalDetails,
  type SignalLogEntry,
  type SignalSide,
  type SignalType,
} from './signal-log';

const TRACKING_MS = 300_000;

/** An unconfirmed pattern. */
export interface SignalSetup {
  side: SignalSide;
  sweepPrice: number;
  vwapAtSweep: number;
}

/**
 * `side` is taken out, and the rest is stored as the signal's details. `entry` is required here
 * because price tracking starts from it.
 */
type ConfirmedSetup = Pick<
  SignalDetails,
  'stop' | 'tp1' | 'sweepPrice' | 'vwap' | 'patternType' | 'patternName' | 'qualityScore'
> & { side: SignalSide; entry: number };

/** The latest signals, newest first. They survive a reload until the next trading day. */
export function useSignalLog({ storagePrefix = 'vwap_trap_signals_' } = {}) {
  const [signals, setSignals] = useState(() => readSignals(storagePrefix));
  useEffect(() => removeOlderSignals(storagePrefix), [storagePrefix]);
  useEffect(() => writeSignals(storagePrefix, signals), [storagePrefix, signals]);

  // The empty dependency list holds because nothing here reads `signals`: changes go through the
  // updater form of `setSignals`. Reading the list directly would freeze it at the first render.
  const operations = useMemo(() => {
    /** Returns the new signal even if it was dropped as a duplicate. */
    function addSignal(
      symbol: string,
      side: SignalLogEntry['side'],
      type: SignalType,
      details?: SignalDetails,
    ): SignalLogEntry {
      const signal = makeSignal(symbol, side, type, details);
      // Several signals added before the next render each build on the previous result, so none is
      // lost and duplicates among them are found.
      setSignals((known) => addNewest(known, signal));
      return signal;
    }
    function addSetup(symbol: string, setup: SignalSetup, type: SignalType, reason?: string) {
      const { side, sweepPrice, vwapAtSweep: vwap } = setup;
      // Without a reason the field is left out instead of being set to undefined.
      return addSignal(symbol, side, type, { sweepPrice, vwap, ...(reason && { reason }) });
    }
    return {
      addSignal,
      logCandidate: (symbol: string, setup: SignalSetup) => addSetup(symbol, setup, 'CANDIDATE'),
      logInvalidated: (symbol: string, setup: SignalSetup, reason: string) =>
        addSetup(symbol, setup, 'INVALIDATED', reason),
      logExpired: (symbol: string, setup: SignalSetup) =>
        addSetup(symbol, setup, 'EXPIRED', 'Confirmation timeout'),
      /** Starts five minutes of price tracking by `updateMaxPrice`. */
      logConfirmed(symbol: string, { side, ...setup }: ConfirmedSetup): SignalLogEntry {
        // The best price starts at the entry: a long from 10 ignores a high of 10 and takes 10.5.
        return addSignal(symbol, side, 'CONFIRMED', {
          ...setup,
          maxPrice: setup.entry,
          trackingExpires: Date.now() + TRACKING_MS,
        });
      },
      updateMaxPrice: (symbol: string, high: number, low: number) =>
        setSignals((known) => trackPrice(known, symbol, high, low)),
      clearSignals: () => setSignals([]),
    };
  }, []);

  const lookups = useMemo(() => {
    const getSignalsForSymbol = (symbol: string) =>
      signals.filter((signal) => signal.symbol === symbol);
    const count = (type: SignalType) => signals.filter((signal) => signal.type === type).length;
    return {
      getSignalsForSymbol,
      // The clock is read at the call, so a signal stops being listed once its time is up, even
      // without a new render.
      getActiveTrackingSignals: (symbol: string) => getSignalsForSymbol(symbol).filter(isTracked),
      getSignalStats: () => ({
        candidates: count('CANDIDATE'),
        confirmed: count('CONFIRMED'),
        invalidated: count('INVALIDATED'),
        expired: count('EXPIRED'),
        strategyAlerts: count('STRATEGY_ALERT'),
        strategySignals: count('STRATEGY_SIGNAL'),
        copilotAlerts: count('COPILOT_ALERT'),
      }),
    };
  }, [signals]);

  return { signals, ...operations, ...lookups };
}
