/** One tick of one deployed strategy: its gates, then the evaluation. */
import { errorMessage } from '../../shared/errors';
import type { MarketBar } from '../../shared/market-bars';
import { findBarStart, findClosedUntil } from '../../shared/bar-starts';
import { isDailyBar } from '../../shared/session-window';
import { toMilliseconds } from '../../shared/value-readers';
import { NO_BARS } from '../../shared/python-strategies';
import { round } from '../numbers';
import { signalTtlMs } from '../storage/signals';
import { strategyCodePath } from '../storage/strategy-files';
import type { DeployedStrategy } from '../types';
import { actOnDecision, signalExit } from './act-on-decision';
import {
  allowsSameBarEvaluation,
  etHhmm,
  isWithinScheduledFireWindow,
  shouldSkipCadence,
  withinSession,
} from './clock';
import { runLiveEval, snapshotPosition } from './live-eval';
import { NotDeployedError, TickContext } from './tick-context';
import type { StrategyTickResult, TickSources } from './types';

const MAX_ERROR_LINE_CHARS = 180;

type Outcome = Omit<StrategyTickResult, 'strategyId'>;

interface Evaluation {
  /** Closed bars, at least one. */
  bars: MarketBar[];
  /** False for a run at the user's or the strategy's own request, whatever the age of the bar. */
  isGated: boolean;
}

function dropFormingBar(bars: MarketBar[], { request, barSeconds }: TickContext): MarketBar[] {
  const closedUntil = findClosedUntil(Date.now(), barSeconds, request.symbol);
  return Date.parse(bars.at(-1)?.date ?? '') >= closedUntil ? bars.slice(0, -1) : bars;
}

/** Once, until there are bars again. */
function reportMissingBars(tick: TickContext): void {
  if (tick.state.problem === NO_BARS) return;
  const { symbol, barSize } = tick.request;
  const { sessionStart, sessionEnd } = tick.strategy.deployment;
  const hours = isDailyBar(barSize) ? '' : ` from ${sessionStart} to ${sessionEnd} ET`;
  tick.reportProblem(NO_BARS, `no bars of ${barSize} for ${symbol}${hours}`);
}

/** Returns what to evaluate, or why the tick is skipped. */
async function passGates(
  tick: TickContext,
  getBars: TickSources['getBars'],
  force: boolean,
): Promise<Evaluation | Outcome> {
  const { strategy, state, request } = tick;
  const { deployment, params } = strategy;
  const isGated = !force && !isWithinScheduledFireWindow(strategy);
  // As at a broker, a stop or target counts outside the strategy's hours, too.
  const watchesAllDay = tick.isModelled && !tick.isFlat && !isDailyBar(request.barSize);
  if (isGated && !withinSession(strategy) && !watchesAllDay) return { skipped: 'outside-session' };

  const isEarly = isGated && shouldSkipCadence(state.lastTickAt, deployment.evaluateEverySecs);
  const wantsEveryBar = deployment.evaluateEverySecs <= tick.barSeconds;
  if (isEarly && !wantsEveryBar) return { skipped: 'cadence' };

  const bars = dropFormingBar(await tick.waitFor(getBars(request)), tick);
  const lastBarDate = bars.at(-1)?.date;
  if (lastBarDate && state.problem === NO_BARS) state.problem = null;
  const isSameBar = lastBarDate === state.lastBarDate;
  if (isEarly && (isSameBar || !lastBarDate)) return { skipped: 'cadence' };
  if (lastBarDate && !(isGated && isSameBar && !allowsSameBarEvaluation(params))) {
    return { bars, isGated };
  }
  if (!lastBarDate) reportMissingBars(tick);
  tick.finish();
  return lastBarDate ? { skipped: 'same-bar', lastBarDate } : { skipped: 'no-bars' };
}

/** A failure stores no state, so that the next tick tries the same bar again. */
async function evaluate(tick: TickContext, { bars, isGated }: Evaluation): Promise<Outcome> {
  const { id, params, deployment } = tick.strategy;
  const latest = bars.at(-1)!;
  const { symbol, barSize } = tick.request;
  tick.countBars(bars);
  // An older bar's signal would have expired by now.
  const maxAgeSecs = signalTtlMs(barSize) / 1000;
  const evaluation = runLiveEval(
    strategyCodePath(id),
    bars,
    snapshotPosition(tick.position, bars),
    {
      ...params,
      session_start: deployment.sessionStart,
      session_end: deployment.sessionEnd,
      live_mode: true,
    },
    {
      symbol,
      barSize,
      gate: isGated ? { now: Date.now() / 1000, maxAgeSecs } : null,
      levelsCheckedUntil: tick.isModelled && !tick.isFlat ? tick.state.lastBarDate : null,
    },
  );
  const reply = await tick.waitFor(evaluation.catch((error) => errorMessage(error, 'run failed')));
  if (typeof reply === 'string') {
    tick.reportProblem(reply, `error: ${reply}`.slice(0, MAX_ERROR_LINE_CHARS));
    return { error: reply };
  }
  if (!reply.ok) {
    const { error } = reply;
    tick.reportProblem(error, `strategy error: ${error}`.slice(0, MAX_ERROR_LINE_CHARS));
    return { error, kind: 'strategy_error' };
  }
  if ('isOver' in reply) {
    tick.finish(latest, tick.state.problem);
    return { skipped: 'old-bar', lastBarDate: latest.date };
  }
  if ('exit' in reply) {
    const { price, reason, barDate } = reply.exit;
    const exit = { price: round(price, 4), reason, barDate };
    signalExit(tick, `bracket ${reason} @ ${price.toFixed(2)}`, exit);
    // A later bar is still to be decided on, as after a night.
    tick.finish(bars.find(({ date }) => date === barDate));
    return { evaluated: true, exit: reason, signals: tick.signals };
  }
  const { decision, problem } = reply;
  if (problem && problem !== tick.state.problem) tick.log(problem);
  await actOnDecision(tick, decision, latest);
  tick.finish(latest, problem);
  return { evaluated: true, action: decision.action, signals: tick.signals };
}

/**
 * Whether a stop or target closed the position during a bar. As in a backtest, the next decision is
 * then on the following bar.
 */
function hasClosedWithin({ holding, request, barSeconds }: TickContext, bar: MarketBar): boolean {
  const closedAt = toMilliseconds(holding.levelFilledAt);
  if (closedAt === null) return false;
  return findBarStart(closedAt, barSeconds, request.symbol) === Date.parse(bar.date);
}

async function runTick(
  strategy: DeployedStrategy,
  sources: TickSources,
  force: boolean,
): Promise<Outcome> {
  const tick = new TickContext(strategy, sources);
  await tick.followBroker();
  const due = await passGates(tick, sources.getBars, force);
  if (!('bars' in due)) return due;
  const latest = due.bars.at(-1)!;
  if (!tick.isFlat || !hasClosedWithin(tick, latest)) return evaluate(tick, due);
  tick.log(`hold · flat · bar ${etHhmm(latest.date)} · its stop or target filled in this bar`);
  tick.finish(latest);
  return { evaluated: true, action: 'hold', signals: [] };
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
