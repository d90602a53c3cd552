import { etDateOf } from '../../../shared/market-time';
import type { StrategyExecutionLogEntry } from '../../../shared/strategy-executions';
import { ORDER_COOLDOWN_MS } from '../../../shared/strategy-order-rules';
import { createLogger } from '../../foundation/logger';
import type { ExecutionApi } from './execution-api';
import { isInFlight } from './journal';

const MAX_HISTORY = 2000;
const READ_AGAIN_AFTER_MS = 30_000;

const logger = createLogger('useClientStrategyExecution');

interface LogReaderOptions {
  api: Pick<ExecutionApi, 'loadHistory'>;
  now: () => number;
  /** Throws if the entries can't be used. */
  restore: (entries: readonly StrategyExecutionLogEntry[]) => void;
  /** Called after each attempt, successful or not, while the page is open. */
  onRead: () => void;
}

/** Reads the server's log at the start, after a failure, and when an order was sent before. */
export function createLogReader({ api, now, restore, onRead }: LogReaderOptions) {
  let state: 'loading' | 'failed' | 'loaded' = 'loading';
  let isOpen = false;
  let nextReading: ReturnType<typeof setTimeout> | undefined;

  async function read(): Promise<void> {
    try {
      const entries = await api.loadHistory(MAX_HISTORY);
      const isCut = entries.length >= MAX_HISTORY;
      if (isCut && etDateOf(entries.at(-1)?.createdAt) === etDateOf(now())) {
        throw new Error('The log of today is too long to be read whole.');
      }
      restore(entries);
      state = 'loaded';
      if (entries.some((entry) => isInFlight(entry, now()))) readAgain(ORDER_COOLDOWN_MS);
    } catch (error) {
      logger.warn('Failed to load execution history:', error);
      state = 'failed';
      readAgain();
    }
    if (isOpen) onRead();
  }

  function readAgain(delayMs = READ_AGAIN_AFTER_MS): void {
    clearTimeout(nextReading);
    if (isOpen) nextReading = setTimeout(() => void read(), delayMs);
  }

  return {
    isLoaded: () => state === 'loaded',
    isLoading: () => state === 'loading',
    isOpen: () => isOpen,
    /** Takes up the order that the server knows already. */
    readNow(): void {
      clearTimeout(nextReading);
      if (isOpen) void read();
    },

    open(): void {
      isOpen = true;
      if (state !== 'loaded') void read();
    },
    close(): void {
      isOpen = false;
      clearTimeout(nextReading);
    },
  };
}

export type LogReader = ReturnType<typeof createLogReader>;
