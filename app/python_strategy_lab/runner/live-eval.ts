/** One evaluation of a strategy, in a Python process of its own. */
import type { MarketBar } from '../../shared/market-bars';
import { LIVE_EVAL_SCRIPT, readRunnerConfig } from '../config';
import { runLabScript } from '../lab-script';
import type { RunnerPosition } from '../types';
import type { BracketExit, PositionSnapshot } from './types';

/** `ok` is false when the strategy failed. */
interface LiveEvalReply {
  ok?: unknown;
  decision?: unknown;
  /** What is wrong with the decision. */
  problem?: unknown;
  /** Instead of a decision: the newest bar is too old to act on. */
  isOver?: unknown;
  /** Instead of a decision: the bar reached the position's stop or target. */
  exit?: BracketExit;
  error?: unknown;
}

interface LiveEvalOptions {
  symbol?: string;
  barSize?: string;
  /** Evaluates only a bar that closed in the session and not long ago. */
  gate?: { now: number; maxAgeSecs: number } | null;
  /** A bar after this date closes the position if it reaches the stop or target. */
  levelsCheckedUntil?: string | null;
}

export function snapshotPosition(position: RunnerPosition, bars: MarketBar[]): PositionSnapshot {
  const { side, quantity, entry_price, stop_loss, take_profit, entry_date } = position;
  const heldSince = side === 'flat' ? null : entry_date;
  const entryIndex = bars.findIndex(({ date }) => date === heldSince);
  return {
    side,
    quantity,
    entry_price,
    stop_loss,
    take_profit,
    entry_index: entryIndex < 0 ? null : entryIndex,
    entry_date,
    bars_held: heldSince ? bars.filter(({ date }) => date > heldSince).length : 0,
  };
}

/** Rejects when the helper gives no reply, as after its timeout. */
export function runLiveEval(
  strategyPath: string,
  bars: MarketBar[],
  position: PositionSnapshot,
  params: Record<string, unknown>,
  options: LiveEvalOptions = {},
): Promise<LiveEvalReply> {
  return runLabScript(LIVE_EVAL_SCRIPT, [], {
    input: JSON.stringify({ strategyPath, bars, position, params, ...options }),
    timeoutMs: readRunnerConfig().liveEvalTimeoutMs,
    maxQuotedChars: 300,
    texts: {
      noInterpreter: 'No python interpreter found.',
      noOutput: () => 'live_eval produced no output.',
      notJson: 'live_eval output was not JSON:',
    },
  });
}
