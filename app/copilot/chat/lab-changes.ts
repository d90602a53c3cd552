import { createLogger } from '../../platform/logger';
import { listPythonStrategies } from '../../python_strategy_lab';
import type { StrategyLabResult } from '../../shared/copilot-messages';
import { errorMessage } from '../../shared/errors';
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { toMilliseconds } from '../../shared/value-readers';

const logger = createLogger('WatchlistCopilot');

/** How long before a turn a strategy may be stamped and still count as changed in it. */
const CLOCK_TOLERANCE_MS = 60_000;

export type LabSnapshot = Map<string, PythonStrategyMeta>;

/** The lab's strategies by id. Empty when the lab can't be read: a chat doesn't depend on it. */
export function snapshotWatchlistStrategyLabMetas(): LabSnapshot {
  try {
    return new Map(listPythonStrategies().map((meta) => [meta.id, meta]));
  } catch (error) {
    logger.warn('Failed to list the Strategy Lab:', errorMessage(error, 'unknown reason'));
    return new Map();
  }
}

function changedAt({ updatedAt, createdAt }: PythonStrategyMeta): number {
  return toMilliseconds(updatedAt) ?? toMilliseconds(createdAt) ?? 0;
}

/** Returns the newest change of the lab since the snapshot, or null. */
export function detectWatchlistStrategyLabResult(
  before: LabSnapshot,
  startedAt: number,
): StrategyLabResult | null {
  const [strategy] = [...snapshotWatchlistStrategyLabMetas().values()]
    .filter((meta) => {
      const old = before.get(meta.id);
      const time = changedAt(meta);
      return time >= startedAt - CLOCK_TOLERANCE_MS && (!old || time > changedAt(old));
    })
    .sort((a, b) => changedAt(b) - changedAt(a));
  if (!strategy) return null;
  const change = before.has(strategy.id) ? 'updated' : 'created';
  return { change, detectedAt: new Date().toISOString(), strategy };
}
