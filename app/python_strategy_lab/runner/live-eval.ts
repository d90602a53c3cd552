/** One evaluation of a strategy, in a Python process of its own. */
import type { MarketBar } from '../../shared/market-bars';
import { LIVE_EVAL_SCRIPT, readRunnerConfig } from '../config';
import { runLabScript } from '../lab-script';
import type { RunnerPosition } from '../types';
import type { Exit, StrategyDecision } from './types';

type LiveEvalReply =
  | { ok: false; error: string }
  /** The newest bar is too old to act on. */
  | { ok: true; isOver: true }
  /** The bar reached the position's stop or target. */
  | { ok: true; exit: Exit }
  /** `problem` says what is wrong with the decision. */
  | { ok: true; decision: StrategyDecision; problem: string | null };

interface LiveEvalOptions {
  symbol?: string;
  barSize?: string;
  /** Evaluates only a bar that closed in the session and not long ago. */
  gate?: { now: number; maxAgeSecs: number } | null;
  /** A bar after this date closes the position if it reaches the stop or target. */
  levelsCheckedUntil?: string | null;
}

/** The `position` argument of a strategy. */
type PositionSnapshot = ReturnType<typeof snapshotPosition>;

export function snapshotPosition(
  { entry_signal_id: _, bars_counted_until: __, ...position }: RunnerPosition,
  bars: MarketBar[],
) {
  const index = bars.findIndex(({ date }) => date === position.entry_date);
  return { ...position, entry_index: index < 0 ? null : index };
}

/** Rejects when the helper gives no reply, as after its timeout. */
export async function runLiveEval(
  strategyPath: string,
  bars: MarketBar[],
  position: PositionSnapshot,
  params: Record<string, unknown>,
  options: LiveEvalOptions = {},
): Promise<LiveEvalReply> {
  const reply = await runLabScript(LIVE_EVAL_SCRIPT, [], {
    input: JSON.stringify({ strategyPath, bars, position, params, ...options }),
    timeoutMs: readRunnerConfig().liveEvalTimeoutMs,
    maxQuotedChars: 300,
    texts: {
      noInterpreter: 'No python interpreter found.',
      noOutput: () => 'live_eval produced no output.',
      notJson: 'live_eval output was not JSON:',
    },
  });
  return reply as LiveEvalReply;
}
