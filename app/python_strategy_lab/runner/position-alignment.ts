/** Keeps the runner's position in line with what the broker holds. */
import type { MarketBar } from '../../shared/market-bars';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import { flatPosition } from '../storage/runtime-state';
import { listSignals } from '../storage/signals';
import type { DeployedStrategy, RunnerPosition, RunnerRuntimeState } from '../types';

const MAX_SIGNALS_SEARCHED = 50;

export const signalPositionSide = ({ side }: StrategySignal) =>
  side === 'sell' ? ('short' as const) : ('long' as const);

/** Pending or approved, and not expired: the user may still be sending its order. */
function isActiveEntrySignal({ kind, status, expiresAt }: StrategySignal): boolean {
  const isExpired = Date.parse(expiresAt) <= Date.now();
  return kind === 'entry' && (status === 'pending' || status === 'approved') && !isExpired;
}

/** Newest first. */
export function listActiveEntrySignals(strategyId: string): StrategySignal[] {
  return listSignals({ strategyId, limit: MAX_SIGNALS_SEARCHED }).filter(isActiveEntrySignal);
}

/** With `ignoreOpenPosition`, only the change from the baseline counts. Sets a missing baseline. */
export function brokerQuantityForStrategy(
  { deployment }: DeployedStrategy,
  state: RunnerRuntimeState,
  reported: number,
): number {
  if (!deployment.ignoreOpenPosition) return reported;
  state.ignoredBrokerPosition ??= reported;
  return reported - state.ignoredBrokerPosition;
}

/** Returns the position to hold, given the signed broker quantity that counts for the strategy. */
export function reconcilePosition(
  current: RunnerPosition,
  brokerQuantity: number,
  entrySignals: StrategySignal[],
  latest: MarketBar | undefined,
): RunnerPosition {
  if (brokerQuantity === 0) return flatPosition();
  const side = brokerQuantity > 0 ? 'long' : 'short';
  const quantity = Math.abs(brokerQuantity);
  const signal = entrySignals.find((candidate) => signalPositionSide(candidate) === side);
  if (side === current.side) {
    return { ...current, quantity, entry_signal_id: current.entry_signal_id ?? signal?.id ?? null };
  }
  return {
    side,
    quantity,
    entry_price: signal?.price ?? latest?.close ?? null,
    stop_loss: signal?.stopLoss ?? null,
    take_profit: signal?.takeProfit ?? null,
    entry_date: signal?.barDate ?? latest?.date ?? null,
    entry_signal_id: signal?.id ?? null,
  };
}
