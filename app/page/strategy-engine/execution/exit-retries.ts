import type { BrokerExecution } from '../../../shared/broker-records';
import { etDateOf, etMinutesOfDay } from '../../../shared/market-time';
import { readSignalId } from '../../../shared/python-strategy-signals';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isExitElsewhere, isStopLoss } from '../../../shared/strategy-order-rules';
import { isCryptoPair, isSameSymbol } from '../../../shared/symbols';
import { hasSessionClosed } from '../../../shared/trading-calendar';
import { startTimer, stopTimer, type Timer } from '../../foundation/timers';
import { countClosable, pendingIntentKey, strategySymbolKey } from './records';

/** How soon an exit that wasn't sent is tried again. */
export const RETRY_MS = 5_000;
const MAX_RETRY_MS = 60_000;

/** An exit is meant for its session. Crypto has none, so there it is the day. */
export function isStillDue({ symbol, createdAt }: StrategyExecutionRecord, now: number): boolean {
  const date = etDateOf(now);
  const [start, minutes] = [etMinutesOfDay(createdAt), etMinutesOfDay(now)];
  if (date === null || date !== etDateOf(createdAt) || start === null || minutes === null) {
    return false;
  }
  return isCryptoPair(symbol) || !hasSessionClosed(date, start, minutes);
}

/** Whether the position has been closed since the exit was decided, even if there is a new one. */
export function wasClosedSince(
  { symbol, createdAt, position }: StrategyExecutionRecord,
  fills: readonly BrokerExecution[],
): boolean {
  if (!position?.quantity) return false;
  const { quantity: before, fills: seen } = position;
  /** The position that the strategy saw may have lacked shares that had just been bought. */
  const wasUnseen = ({ action, orderRef }: BrokerExecution) =>
    seen && orderRef !== null && !(orderRef in seen) && (action === 'BUY') === before > 0;
  let held = before;
  return fills
    .filter((fill) => isSameSymbol(fill.symbol, symbol))
    .filter((fill) => Date.parse(fill.execTime) > Date.parse(createdAt) || wasUnseen(fill))
    .toSorted((first, next) => Date.parse(first.execTime) - Date.parse(next.execTime))
    .some(({ action, quantity, orderRef }) => {
      const after = held + (action === 'BUY' ? quantity : -quantity);
      // A Python strategy closes only its own shares. Beyond these, it opens a position that hides others.
      const isHiding = held * after < 0 && readSignalId(orderRef) !== undefined;
      if (!isHiding) held = after;
      return held * before <= 0;
    });
}

/**
 * Whether the strategy has newer stop-losses for the same shares, among these exits. "Sell 5 at 97, 5 more at
 * 95" stand beside each other.
 */
export function isReplaced(
  stop: StrategyExecutionRecord,
  exits: readonly StrategyExecutionRecord[],
): boolean {
  const newer = exits.filter(
    (exit) =>
      isStopLoss(exit) &&
      exit.createdAt > stop.createdAt &&
      strategySymbolKey(exit) === strategySymbolKey(stop) &&
      !isExitElsewhere(exit, stop),
  );
  const wanted = [stop, ...newer].reduce((sum, { payload }) => sum + payload.quantity, 0);
  return newer.length > 0 && wanted > countClosable(stop);
}

/** A waiting stop-loss takes the place of no other exit. */
const keyOf = (record: StrategyExecutionRecord) =>
  isStopLoss(record) ? record.id : pendingIntentKey(record);

/** Repeats exits that haven't been sent, until the close. */
export function createExitRetries(
  retry: (record: StrategyExecutionRecord) => void,
  now: () => number,
) {
  const waiting = new Map<
    string,
    { record: StrategyExecutionRecord; timer: Timer; delayMs: number }
  >();

  function cancel(record: StrategyExecutionRecord): void {
    const key = keyOf(record);
    stopTimer(waiting.get(key)?.timer);
    waiting.delete(key);
  }

  return {
    cancel,

    /** Returns the exits of the same strategy and symbol that are still to be sent. */
    list: (order: StrategyExecutionRecord): StrategyExecutionRecord[] =>
      [...waiting.values()]
        .map(({ record }) => record)
        .filter((record) => strategySymbolKey(record) === strategySymbolKey(order)),

    /** Waits longer each time, unless it `isSoonOver`. Returns false after the close. */
    schedule(record: StrategyExecutionRecord, isSoonOver = false): boolean {
      const key = keyOf(record);
      const last = waiting.get(key);
      stopTimer(last?.timer);
      const delayMs = last && !isSoonOver ? Math.min(2 * last.delayMs, MAX_RETRY_MS) : RETRY_MS;
      if (!isStillDue(record, now() + delayMs)) {
        waiting.delete(key);
        return false;
      }
      const timer = startTimer(() => retry(record), delayMs);
      waiting.set(key, { record, timer, delayMs });
      return true;
    },

    stop(): void {
      for (const { timer } of waiting.values()) stopTimer(timer);
      waiting.clear();
    },
  };
}
