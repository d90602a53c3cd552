import { useEffect, useMemo, useState } from 'react';
import {
  followPrice,
  isFollowed,
  makeSignal,
  putFirst,
  readSignals,
  removeOlderSignals,
  writeSignals,
  type SignalDetails,
  type SignalLogEntry,
  type SignalSide,
  type SignalType,
} from './signal-log';

const FOLLOWED_MS = 300_000;

/** A pattern that waits for its confirmation. */
export interface SignalSetup {
  side: SignalSide;
  sweepPrice: number;
  vwapAtSweep: number;
}

type ConfirmedSetup = Pick<
  SignalDetails,
  'stop' | 'tp1' | 'sweepPrice' | 'vwap' | 'patternType' | 'patternName' | 'qualityScore'
> & { side: SignalSide; entry: number };

/** The day's last signals, newest first. They outlive the page until the next trading day. */
export function useSignalLog({ storagePrefix = 'vwap_trap_signals_' } = {}) {
  const [signals, setSignals] = useState(() => readSignals(storagePrefix));
  useEffect(() => removeOlderSignals(storagePrefix), [storagePrefix]);
  useEffect(() => writeSignals(storagePrefix, signals), [storagePrefix, signals]);

  const operations = useMemo(() => {
    /** Answers the signal also when the list has it already. */
    function addSignal(
      symbol: string,
      side: SignalLogEntry['side'],
      type: SignalType,
      details?: SignalDetails,
    ): SignalLogEntry {
      const signal = makeSignal(symbol, side, type, details);
      setSignals((known) => putFirst(known, signal));
      return signal;
    }
    function addSetup(symbol: string, setup: SignalSetup, type: SignalType, reason?: string) {
      const { side, sweepPrice, vwapAtSweep: vwap } = setup;
      return addSignal(symbol, side, type, { sweepPrice, vwap, ...(reason && { reason }) });
    }
    return {
      addSignal,
      logCandidate: (symbol: string, setup: SignalSetup) => addSetup(symbol, setup, 'CANDIDATE'),
      logInvalidated: (symbol: string, setup: SignalSetup, reason: string) =>
        addSetup(symbol, setup, 'INVALIDATED', reason),
      logExpired: (symbol: string, setup: SignalSetup) =>
        addSetup(symbol, setup, 'EXPIRED', 'Confirmation timeout'),
      /** From here on `updateMaxPrice` follows the price for five minutes. */
      logConfirmed(symbol: string, { side, ...setup }: ConfirmedSetup): SignalLogEntry {
        return addSignal(symbol, side, 'CONFIRMED', {
          ...setup,
          maxPrice: setup.entry,
          trackingExpires: Date.now() + FOLLOWED_MS,
        });
      },
      updateMaxPrice: (symbol: string, high: number, low: number) =>
        setSignals((known) => followPrice(known, symbol, high, low)),
      clearSignals: () => setSignals([]),
    };
  }, []);

  const lookups = useMemo(() => {
    const getSignalsForSymbol = (symbol: string) =>
      signals.filter((signal) => signal.symbol === symbol);
    const count = (type: SignalType) => signals.filter((signal) => signal.type === type).length;
    return {
      getSignalsForSymbol,
      getActiveTrackingSignals: (symbol: string) => getSignalsForSymbol(symbol).filter(isFollowed),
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
