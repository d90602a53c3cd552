/**
 * The data that running strategies read on each tick: recent bars and the broker's account. Every
 * read has a timeout, and all strategies share one reading of the account.
 */
import { createLogger } from '../platform/logger';
import { isSameAccount } from '../shared/account-names';
import type {
  BrokerPosition,
  BrokerReadFailure,
  DailyTradesSnapshot,
} from '../shared/broker-records';
import { AppError, errorMessage } from '../shared/errors';
import type { MarketBar } from '../shared/market-bars';
import { isRecent } from '../shared/recency';
import { readStrategyRunnerLimits } from './config';
import { assertRead } from './open-account';
import type { BrokerRouter } from './router';

const logger = createLogger('StrategyRunner');

/** How long a reading of the account, or its error, is cached. */
const SHARED_MS = 5_000;
/** At Interactive Brokers, a position follows its fill by a second or two. */
const POSITION_DELAY_MS = 3_000;
const MAX_ACCOUNT_READS = 3;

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

const listFills = ({ executions }: DailyTradesSnapshot) =>
  executions.map(({ execId, quantity }) => `${execId} ${quantity}`).join();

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

  const readBroker = async <Snapshot extends { success: true }>(
    subject: string,
    reply: Promise<Snapshot | BrokerReadFailure>,
  ) => assertRead(await within(brokerTimeoutMs, `Strategy runner broker ${subject} check`, reply));

  let knownFills: string | undefined;

  /** Reads again after a new fill: shares that only one of the lists has would seem the user's. */
  async function readAccount(): Promise<StrategyAccount> {
    for (let reads = 1; ; reads += 1) {
      const account = await readBroker('position', router.getPositions());
      const trades = await readBroker('daily trades', router.getDailyTrades());
      if (!isSameAccount(account, trades)) {
        throw new AppError('The account was changed while it was read.');
      }
      const fills = listFills(trades);
      const isSettled = fills === (knownFills ?? fills) || reads === MAX_ACCOUNT_READS;
      knownFills = fills;
      if (isSettled) return { accountId: account.accountId, positions: account.positions, trades };
      await new Promise((resolve) => setTimeout(resolve, POSITION_DELAY_MS));
    }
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
  };
}
