/**
 * The data that running strategies read on each tick: recent bars and the broker's account. Every
 * read has a timeout, and all strategies share one reading of the account.
 */
import { createLogger } from '../platform/logger';
import type {
  BrokerExecution,
  BrokerPosition,
  DailyTradesSnapshot,
} from '../shared/broker-records';
import { errorMessage } from '../shared/errors';
import type { MarketBar } from '../shared/market-bars';
import { isRecent } from '../shared/recency';
import { readStrategyRunnerLimits } from './config';
import { readWhole } from './open-account';
import type { BrokerRouter } from './router';

const logger = createLogger('StrategyRunner');

/** How long a reading of the account, or its error, is cached. */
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
  /** Rejects when the broker can't be read. */
  getAccount(): Promise<StrategyAccount>;
  /** Lists the fills since then, as far as the broker still knows them. */
  getFills(since: number): Promise<BrokerExecution[]>;
}

/** The account at one moment: the positions include these fills. */
export interface StrategyAccount {
  accountId: string | null;
  positions: BrokerPosition[];
  trades: DailyTradesSnapshot;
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

export function createStrategyRunnerFeeds({
  barFeed,
  router,
  now = Date.now,
}: StrategyRunnerFeedsOptions): StrategyRunnerFeeds {
  const { barsTimeoutMs, brokerTimeoutMs } = readStrategyRunnerLimits();

  function share<Answer>(read: () => Promise<Answer>): () => Promise<Answer> {
    let latest: { answer: Promise<Answer>; endedAt: number | null } | null = null;
    return () => {
      if (latest && (latest.endedAt === null || isRecent(latest.endedAt, SHARED_MS, now())))
        return latest.answer;
      const question = { answer: read(), endedAt: null as number | null };
      const end = () => void (question.endedAt = now());
      question.answer.then(end, end);
      latest = question;
      return question.answer;
    };
  }

  async function readAccount(): Promise<StrategyAccount> {
    const reading = readWhole({ read: () => router.readAccount() });
    const subject = 'Strategy runner broker account check';
    const { account, trades } = await within(brokerTimeoutMs, subject, reading);
    return { accountId: account.accountId, positions: account.positions, trades };
  }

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

    getAccount: share(readAccount),

    getFills: (since) =>
      within(brokerTimeoutMs, 'Strategy runner broker fills check', router.listFills(since)),
  };
}
