/** Asks a strategy for its decision, in a Python process of its own. */
import type { MarketBar } from '../../shared/market-bars';
import type { RunnerPosition } from '../../strategy-shares';
import { LIVE_EVAL_SCRIPT, readRunnerConfig } from '../config';
import { runLabScript } from '../lab-script';
import type { NamedLevels } from '../types';
import type { StrategyDecision } from './types';

export interface LiveEvalRequest {
  strategyPath: string;
  symbol: string;
  barSize: string;
  /** Closed bars, at least one. */
  bars: MarketBar[];
  /** As of `decidedUntil`. */
  position: PositionSnapshot;
  /** The date of a bar. While a position is held, the strategy is asked about each later one. */
  decidedUntil: string;
  params: Record<string, unknown>;
  /** How long a bar is worth an entry. */
  maxAgeSecs: number;
  /** Asks about the newest bar, whatever its age and the strategy's hours. */
  isForced: boolean;
  /** Closes the position at its stop or target. */
  isModelled: boolean;
}

interface LiveEvalResult {
  ok: true;
  /** The date of the last bar that it was asked about, or that is too old to ask about. */
  decidedUntil: string;
  /** For the position that it was asked about. */
  levels: NamedLevels;
  /** That bar reached the position's stop or target. */
  exit?: { price: number; reason: string };
  /** Of that bar. Missing if there is none to decide on now. */
  decision?: StrategyDecision;
  /** What is wrong with the decision. */
  problem?: string | null;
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
  request: LiveEvalRequest,
): Promise<LiveEvalResult | { ok: false; error: string; code?: undefined }> {
  const timeoutMs = readRunnerConfig().liveEvalTimeoutMs;
  // What it can't ask in half of its time is left to the next evaluation.
  const limits = { now: Date.now() / 1000, maxSeconds: timeoutMs / 2000 };
  const reply = await runLabScript(LIVE_EVAL_SCRIPT, [], {
    input: JSON.stringify({ ...request, ...limits }),
    timeoutMs,
    maxQuotedChars: 300,
    texts: {
      noInterpreter: 'No python interpreter found.',
      noOutput: () => 'live_eval produced no output.',
      notJson: 'live_eval output was not JSON:',
    },
  });
  return reply as unknown as LiveEvalResult;
}
