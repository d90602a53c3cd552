/** One tick of one deployed strategy: its gates, then the evaluation. */
import { errorMessage } from '../../shared/errors';
import type { MarketBar } from '../../shared/market-bars';
import { isDailyBar } from '../../shared/session-window';
import { readRecord } from '../../shared/value-readers';
import { NO_BARS } from '../../shared/python-strategies';
import { barSizeToSeconds } from '../storage/signals';
import { strategyCodePath } from '../storage/strategy-files';
import type { DeployedStrategy } from '../types';
import { actOnDecision, takeBracketExit } from './act-on-decision';
import {
  allowsSameBarEvaluation,
  isWithinScheduledFireWindow,
  shouldSkipCadence,
  withinSession,
} from './clock';
import { feedRequestOf } from './feed-request';
import { runLiveEval, snapshotPosition } from './live-eval';
import { NotDeployedError, TickContext } from './tick-context';
import { reconcileBrokerClosedTrades } from './trade-reconciliation';
import type { StrategyFeedRequest, StrategyTickResult, TickSources } from './types';

const MAX_ERROR_LINE_CHARS = 180;

type Outcome = Omit<StrategyTickResult, 'strategyId'>;

function dropFormingBar(bars: MarketBar[], barSize: string): MarketBar[] {
  const endsAt = Date.parse(bars.at(-1)?.date ?? '') + barSizeToSeconds(barSize) * 1000;
  return Date.now() < endsAt ? bars.slice(0, -1) : bars;
}

/** Once, until there are bars again. */
function reportMissingBars(tick: TickContext, { symbol, barSize }: StrategyFeedRequest): void {
  if (tick.state.problem === NO_BARS) return;
  const { sessionStart, sessionEnd } = tick.strategy.deployment;
  const hours = isDailyBar(barSize) ? '' : ` from ${sessionStart} to ${sessionEnd} ET`;
  tick.reportProblem(NO_BARS, `no bars of ${barSize} for ${symbol}${hours}`);
}

/** Returns the closed bars to evaluate, or why the tick is skipped. */
async function passGates(
  tick: TickContext,
  getBars: TickSources['getBars'],
  force: boolean,
): Promise<MarketBar[] | Outcome> {
  const { strategy, state } = tick;
  const { deployment, params } = strategy;
  const request = feedRequestOf(strategy);
  const isGated = !force && !isWithinScheduledFireWindow(strategy);
  if (isGated && !withinSession(strategy)) return { skipped: 'outside-session' };

  const isEarly = isGated && shouldSkipCadence(state.lastTickAt, deployment.evaluateEverySecs);
  const wantsEveryBar = deployment.evaluateEverySecs <= barSizeToSeconds(request.barSize);
  if (isEarly && !wantsEveryBar) return { skipped: 'cadence' };

  const bars = dropFormingBar(await tick.waitFor(getBars(request)), request.barSize);
  const lastBarDate = bars.at(-1)?.date;
  if (lastBarDate && state.problem === NO_BARS) state.problem = null;
  const isSameBar = lastBarDate === state.lastBarDate;
  if (isEarly && (isSameBar || !lastBarDate)) return { skipped: 'cadence' };
  if (lastBarDate && !(isGated && isSameBar && !allowsSameBarEvaluation(params))) return bars;
  if (!lastBarDate) reportMissingBars(tick, request);
  tick.finish();
  return lastBarDate ? { skipped: 'same-bar', lastBarDate } : { skipped: 'no-bars' };
}

/** A failure stores no state, so that the next tick tries the same bar again. */
async function evaluate(tick: TickContext, bars: MarketBar[]): Promise<Outcome> {
  const { id, params, deployment } = tick.strategy;
  const evaluation = runLiveEval(
    strategyCodePath(id),
    bars,
    snapshotPosition(tick.state.position, bars),
    {
      ...params,
      session_start: deployment.sessionStart,
      session_end: deployment.sessionEnd,
      live_mode: true,
    },
  );
  const reply = await tick.waitFor(evaluation.catch((error) => errorMessage(error, 'run failed')));
  if (typeof reply === 'string') {
    tick.reportProblem(reply, `error: ${reply}`.slice(0, MAX_ERROR_LINE_CHARS));
    return { error: reply };
  }
  if (reply.ok === false) {
    const error = errorMessage(reply.error, 'evaluate failed');
    tick.reportProblem(error, `strategy error: ${error}`.slice(0, MAX_ERROR_LINE_CHARS));
    return { error, kind: 'strategy_error' };
  }
  const action = await actOnDecision(tick, readRecord(reply.decision), bars);
  tick.finish(bars.at(-1));
  return { evaluated: true, action, signals: tick.signals };
}

async function runTick(
  strategy: DeployedStrategy,
  sources: TickSources,
  force: boolean,
): Promise<Outcome> {
  const tick = new TickContext(strategy, sources);
  const account = await tick.readAccount();
  if (account) reconcileBrokerClosedTrades(strategy, account.trades);
  const bars = await passGates(tick, sources.getBars, force);
  if (!Array.isArray(bars)) {
    await tick.alignWithBroker();
    return bars;
  }
  const latest = bars.at(-1)!;
  await tick.alignWithBroker({ latest });
  const exit = takeBracketExit(tick, latest);
  if (!exit) return evaluate(tick, bars);
  tick.finish(latest);
  return { evaluated: true, exit, signals: tick.signals };
}

/**
 * Evaluates a strategy if it is due, or in any case with `force`. Rejects when the bar source or a
 * file write fails.
 */
export async function tickStrategy(
  strategy: DeployedStrategy,
  sources: TickSources,
  { force = false } = {},
): Promise<StrategyTickResult> {
  try {
    return { strategyId: strategy.id, ...(await runTick(strategy, sources, force)) };
  } catch (error) {
    if (!(error instanceof NotDeployedError)) throw error;
    return { strategyId: strategy.id, error: error.message };
  }
}
