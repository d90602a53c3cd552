/**
 * The data that running strategies read on each tick: recent bars and the broker's positions. Every
 * read has a timeout, and all strategies share one broker request.
 */
import { createLogger } from '../platform/logger';
import type { BrokerReadFailure, DailyTradesSnapshot } from '../shared/broker-records';
import { AppError, errorMessage } from '../shared/errors';
import type { MarketBar } from '../shared/market-bars';
import { isSameSymbol } from '../shared/symbols';
import { readStrategyRunnerLimits } from './config';
import type { BrokerRouter } from './router';

const logger = createLogger('StrategyRunner');

/** How long a broker response, or its error, is cached. */
const SHARED_MS = 5_000;

export interface StrategyBarsRequest {
  symbol: string;
  barSize: string;
  /** Calendar days. */
  lookbackDays: number;
  extendedHours: boolean;
}

export interface StrategyRunnerFeedsOptions {
  barFeed: { getBars(request: StrategyBarsRequest): Promise<MarketBar[]> };
  router: BrokerRouter;
  now?: () => number;
}

export interface StrategyRunnerFeeds {
  /** Returns an empty list when no bars are available. */
  getBars(request: StrategyBarsRequest): Promise<MarketBar[]>;
  /** Signed shares; 0 when the broker holds none, null when it can't be read. */
  getPosition(symbol: string): Promise<number | null>;
  /** Rejects when the broker can't be read. */
  getDailyTrades(): Promise<DailyTradesSnapshot>;
}

/** A timeout of 0 means none. A late result is dropped. */
async function within<Answer>(
  timeoutMs: number,
  subject: string,
  answer: Promise<Answer>,
): Promise<Answer> {
  if (timeoutMs <= 0) return answer;
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_resolve, reject) => {
    const end = () => reject(new Error(`${subject} timed out after ${timeoutMs}ms`));
    timer = setTimeout(end, timeoutMs).unref();
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}

/** A failed read must not be mistaken for a flat account. */
function assertRead<Snapshot extends { success: true }>(
  reply: Snapshot | BrokerReadFailure,
): Snapshot {
  if (reply.success) return reply;
  throw new AppError(reply.error || "The broker can't be read.");
}

export function createStrategyRunnerFeeds({
  barFeed,
  router,
  now = Date.now,
}: StrategyRunnerFeedsOptions): StrategyRunnerFeeds {
  const { barsTimeoutMs, brokerTimeoutMs } = readStrategyRunnerLimits();

  function share<Answer>(read: () => Promise<Answer>): () => Promise<Answer> {
    let latest: { answer: Promise<Answer>; endedAt: number } | null = null;
    return () => {
      if (latest && now() - latest.endedAt < SHARED_MS) return latest.answer;
      const question = { answer: read(), endedAt: Infinity };
      const end = () => void (question.endedAt = now());
      question.answer.then(end, end);
      latest = question;
      return question.answer;
    };
  }

  const readPositions = share(async () => {
    const subject = 'Strategy runner broker position check';
    return assertRead(await within(brokerTimeoutMs, subject, router.getPositions())).positions;
  });

  return {
    async getBars({ symbol, barSize, lookbackDays, extendedHours }) {
      if (!symbol) return [];
      try {
        const bars = barFeed.getBars({ symbol, barSize, lookbackDays, extendedHours });
        return await within(barsTimeoutMs, 'Strategy runner bars', bars);
      } catch (error) {
        logger.warn(`bars unavailable for ${symbol}:`, errorMessage(error, 'unknown failure'));
        return [];
      }
    },

    async getPosition(symbol) {
      if (!symbol) return null;
      try {
        const positions = await readPositions();
        return positions.find((held) => isSameSymbol(held.symbol, symbol))?.position ?? 0;
      } catch {
        return null;
      }
    },

    getDailyTrades: share(async () => {
      const subject = 'Strategy runner broker daily trades check';
      return assertRead(await within(brokerTimeoutMs, subject, router.getDailyTrades()));
    }),
  };
}
