/** Keeps the runner's position in line with what the broker holds. */
import type { MarketBar } from '../../shared/market-bars';
import {
  MAX_SIGNALS,
  toHoldingKey,
  type StrategySignal,
} from '../../shared/python-strategy-signals';
import { createSignalFinder, listOwnedFills, type OwnedFill } from '../../shared/signal-fills';
import { hasOrderEnded } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { listDeployments } from '../storage/deployments';
import { flatPosition, readRuntimeState, withHoldingAt } from '../storage/runtime-state';
import { isOverdue, listSignals } from '../storage/signals';
import type { DeployedStrategy, RunnerPosition, RunnerRuntimeState } from '../types';
import {
  findOwnShares,
  isFillOf,
  isLevelFill,
  readHolding,
  sumFills,
  withoutCounted,
} from './own-shares';
import type { BrokerAccount, BrokerTrades } from './types';

const MAX_SIGNALS_SEARCHED = 50;

export const signalPositionSide = ({ side }: StrategySignal) =>
  side === 'sell' ? ('short' as const) : ('long' as const);

/** Pending or approved, and not expired: the user may still be sending its order. */
function isActiveEntrySignal(signal: StrategySignal): boolean {
  const { kind, status } = signal;
  const isOpen = status === 'pending' || status === 'approved';
  return kind === 'entry' && isOpen && !isOverdue(signal, Date.now());
}

/** Newest first. */
export function listActiveEntrySignals(strategyId: string): StrategySignal[] {
  return listSignals({ strategyId, limit: MAX_SIGNALS_SEARCHED }).filter(isActiveEntrySignal);
}

/** Whether an entry still rests at the broker, as a limit order can after its signal has expired. */
export function hasOpenEntry(strategyId: string, trades: BrokerTrades): boolean {
  const findSignal = createSignalFinder(trades, listSignals({ strategyId, limit: MAX_SIGNALS }));
  return trades.openOrders.some(
    (order) =>
      order.role === 'parent' &&
      !hasOrderEnded(order.status) &&
      findSignal(order)?.kind === 'entry',
  );
}

/** Returns the position to hold, given the signed broker quantity that counts for the strategy. */
function reconcilePosition(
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

interface AlignmentOptions {
  latest?: MarketBar | undefined;
  /** The strategy wants to enter, so what it would take over matters now. */
  isEntering?: boolean;
}

/** Adopts, resizes or drops the position of `state`. */
export function alignPosition(
  strategy: DeployedStrategy,
  state: RunnerRuntimeState,
  { accountId, positions, trades }: BrokerAccount,
  { latest, isEntering = false }: AlignmentOptions,
): void {
  const symbol = strategy.symbol ?? '';
  const place = toHoldingKey({ broker: trades.broker, accountId }, symbol);
  Object.assign(state, withHoldingAt(state, place));
  const fills = listOwnedFills(symbol, trades, listSignals({ limit: MAX_SIGNALS }));
  const others = listDeployments().filter(
    (other) => other.id !== strategy.id && isSameSymbol(other.symbol ?? '', symbol),
  );
  const isOfOthers = (fill: OwnedFill) => others.some((other) => isFillOf(other, fill));
  const newFills = withoutCounted(fills, state.countedFills);
  const foreignFills = newFills.filter((fill) => !isFillOf(strategy, fill));
  const levelFill = newFills.findLast((fill) => isFillOf(strategy, fill) && isLevelFill(fill));
  state.levelFilledAt = levelFill?.time ?? state.levelFilledAt;
  const { shares, newEntries } = readHolding(strategy, state, fills);
  const awaited = listActiveEntrySignals(strategy.id);
  // An entry may fill after its signal has expired, or while the app is closed.
  if (shares !== 0) awaited.unshift(...newEntries.reverse());

  const isInvolved = state.position.side !== 'flat' || awaited.length > 0 || isEntering;
  if (isInvolved || strategy.deployment.ignoreOpenPosition) {
    const reported = positions.find((held) => isSameSymbol(held.symbol, symbol))?.position ?? 0;
    const ownShares = findOwnShares(strategy, state, {
      reported,
      heldByOthers: others
        .map(
          (other) =>
            readHolding(other, withHoldingAt(readRuntimeState(other.id), place), fills).shares,
        )
        .reduce((total, held) => total + held, 0),
      heldByStrategy: shares,
      tradedByUser: sumFills(foreignFills.filter((fill) => !isOfOthers(fill))),
      tradedByOthers: sumFills(foreignFills.filter(isOfOthers)),
    });
    state.ignoredBrokerPosition = reported - ownShares;
    state.position = reconcilePosition(state.position, ownShares, awaited, latest);
  }
  // An entry that the account doesn't show yet stays awaited.
  const isPending = state.position.side === 'flat' && shares !== 0;
  const counted = fills.filter((fill) => !isPending || !isFillOf(strategy, fill));
  state.countedFills = Object.fromEntries(
    counted.map(({ orderId, quantity }) => [orderId, quantity]),
  );
}
