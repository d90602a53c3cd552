/** Ticks the deployed strategies: on clock boundaries, on closed bars and at their fire times. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { readRunnerConfig } from '../config';
import { positiveOr } from '../../shared/numbers';
import { appendActivity } from '../storage/activity-log';
import { isDeployed, listDeployments } from '../storage/deployments';
import { readMeta, requireStrategy } from '../storage/registry';
import type { StrategyBarFeed } from './bar-feed';
import { msUntilNextScheduledFire } from './clock';
import { deploymentKey } from './feed-request';
import { tickStrategy } from './strategy-tick';
import { NotDeployedError } from './tick-context';
import type { StrategyTickResult, TickSources } from './types';

const logger = createLogger('StrategyRunner');

const MIN_FALLBACK_TICK_SECS = 5;
/** Timers can run a millisecond early, which would be before the time that a strategy has set. */
const TIMER_MARGIN_MS = 2;

interface RunnerOptions extends TickSources {
  barFeed?: StrategyBarFeed;
}

function warnOfFailure(error: unknown): void {
  logger.warn('tick failed:', errorMessage(error, 'unknown reason'));
}

/** Timers must go on when the registry can't be read. */
function listDeploymentsOrNone() {
  try {
    return listDeployments();
  } catch (error) {
    warnOfFailure(error);
    return [];
  }
}

export function createPythonStrategyRunner({ barFeed, ...sources }: RunnerOptions) {
  const { tickEverySecs, fallbackTickSecs } = readRunnerConfig();
  let isStarted = false;
  let lastTick: Promise<void> = Promise.resolve();
  /** Scheduled ticks that haven't begun, by their `barKey`. */
  const queued = new Set<string | undefined>();
  let timer: NodeJS.Timeout | undefined;

  /** Ticks all deployments one after the other, or only those that read the feed `barKey`. */
  async function tick({ barKey }: { barKey?: string | undefined } = {}): Promise<
    StrategyTickResult[]
  > {
    const deployments = listDeployments();
    barFeed?.syncDeployments(deployments);
    const results: StrategyTickResult[] = [];
    for (const strategy of deployments) {
      if (barKey && deploymentKey(strategy) !== barKey) continue;
      try {
        results.push(await tickStrategy(strategy, sources));
      } catch (error) {
        warnOfFailure(error);
        const reason = errorMessage(error, 'tick failed');
        appendActivity(strategy.id, `skipped — ${reason}`);
        results.push({ strategyId: strategy.id, error: reason });
      }
      // Skipped ticks never wait, and many in a row would delay live prices.
      await nextTurn();
    }
    return results;
  }

  /** Scheduled ticks run one after the other. One that still waits serves repeated requests. */
  function queueTick(barKey?: string): void {
    if (queued.has(barKey)) return;
    queued.add(barKey);
    lastTick = lastTick.then(async () => {
      queued.delete(barKey);
      if (isStarted) await tick({ barKey }).catch(warnOfFailure);
    });
  }

  function schedulerCadenceSecs(): number {
    const cadences = listDeploymentsOrNone().map(({ deployment }) =>
      positiveOr(deployment.evaluateEverySecs, tickEverySecs),
    );
    return Math.max(1, Math.min(tickEverySecs, ...cadences));
  }

  function delayToNextSchedulerBoundaryMs(): number {
    const periodMs =
      1000 *
      (barFeed ? Math.max(MIN_FALLBACK_TICK_SECS, fallbackTickSecs) : schedulerCadenceSecs());
    return periodMs - (Date.now() % periodMs);
  }

  /** Ticks after the delay, and from then on at each boundary and each time that a strategy has set. */
  function scheduleTick(delayMs: number): void {
    timer = setTimeout(() => {
      const fireDelayMs = msUntilNextScheduledFire(listDeploymentsOrNone()) ?? Infinity;
      const nextMs = Math.min(delayToNextSchedulerBoundaryMs(), fireDelayMs);
      scheduleTick(nextMs + TIMER_MARGIN_MS);
      queueTick();
    }, delayMs).unref();
  }

  return {
    tick,

    /** Lets the ledgers know what has filled just now. */
    async readAccount(): Promise<void> {
      await sources.getAccount().catch(warnOfFailure);
    },

    /** Evaluates the latest closed bar now, whatever the gates say, beside any scheduled tick. */
    async runOnce(id: string): Promise<StrategyTickResult> {
      const strategy = requireStrategy(readMeta(id));
      if (!isDeployed(strategy)) throw new NotDeployedError();
      return tickStrategy(strategy, sources, { force: true });
    },

    start(): void {
      if (isStarted) return;
      isStarted = true;
      barFeed?.syncDeployments(listDeploymentsOrNone());
      barFeed?.on('closed-bar', ({ key }) => queueTick(key));
      scheduleTick(0);
      logger.info(
        `started (scheduler max ${schedulerCadenceSecs()}s; per-strategy cadence applies).`,
      );
    },

    /** A running tick finishes. */
    stop(): void {
      isStarted = false;
      clearTimeout(timer);
      barFeed?.shutdown();
    },
  };
}
