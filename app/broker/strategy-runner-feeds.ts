/**
 * The data that running strategies read on each tick: recent bars and the broker's account. Every
 * read has a timeout, and all strategies share one reading of the account.
 */
import { AppError } from '../shared/errors';
import type { AccountReading, StrategyFeeds } from '../shared/python-strategy-feeds';
import { isRecent } from '../shared/recency';
import { readStrategyRunnerLimits } from './config';
import { readWhole } from './open-account';
import type { BrokerRouter } from './router';
import { within } from './within';

/** How long a reading of the account, or its error, is cached. */
const SHARED_MS = 5_000;

export function createStrategyRunnerFeeds({
  barFeed,
  router,
}: {
  barFeed: Pick<StrategyFeeds, 'getBars'>;
  router: BrokerRouter;
}): StrategyFeeds {
  const { barsTimeoutMs, brokerTimeoutMs } = readStrategyRunnerLimits();
  let latest: Promise<AccountReading | null> | null = null;
  /** Infinity while it is being read. */
  let endedAt = 0;

  function readAccount(): Promise<AccountReading | null> {
    const reading = readWhole({ read: () => router.readAccount() }).catch((error: unknown) => {
      if (error instanceof AppError && error.code === 'BROKER_NOT_SET_UP') return null;
      throw error;
    });
    const subject = 'Strategy runner broker account check';
    return within(brokerTimeoutMs, subject, reading);
  }

  return {
    async getBars(request) {
      if (!request.symbol) return [];
      return within(barsTimeoutMs, 'Strategy runner bars', barFeed.getBars(request));
    },

    getAccount() {
      if (latest && (endedAt === Infinity || isRecent(endedAt, SHARED_MS, Date.now())))
        return latest;
      endedAt = Infinity;
      latest = readAccount().finally(() => (endedAt = Date.now()));
      return latest;
    },
  };
}
