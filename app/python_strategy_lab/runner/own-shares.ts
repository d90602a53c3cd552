/** Tells a strategy's shares from those of other strategies and of the user, by the day's fills. */
import type { FilledShares, StrategySignal } from '../../shared/python-strategy-signals';
import type { OwnedFill } from '../../shared/signal-fills';
import type { DeployedStrategy, RunnerRuntimeState } from '../types';

export const sumFills = (fills: OwnedFill[]) =>
  fills.reduce((total, { quantity }) => total + quantity, 0);

/** A fill that opens a position; any other closes one. */
const isEntry = ({ signal, quantity }: OwnedFill) =>
  signal?.kind === 'entry' && quantity < 0 === (signal.side === 'sell');

/** A fill of the stop or target that was sent with an entry. */
export const isLevelFill = (fill: OwnedFill) => fill.signal?.kind === 'entry' && !isEntry(fill);

/** What an earlier reading of the day hadn't yet. */
export function withoutCounted(fills: OwnedFill[], counted: FilledShares): OwnedFill[] {
  return fills
    .map((fill) => ({ ...fill, quantity: fill.quantity - (counted[fill.orderId] ?? 0) }))
    .filter(({ quantity }) => quantity !== 0);
}

export function isFillOf({ id, deployment }: DeployedStrategy, { signal }: OwnedFill): boolean {
  if (signal?.strategyId !== id) return false;
  // A position that exists at the start isn't the strategy's.
  if (!deployment.ignoreOpenPosition) return true;
  // Signals of older versions have only their times, which a change of the clock can mix up.
  return signal.deployment
    ? signal.deployment === deployment.updatedAt
    : signal.createdAt >= deployment.updatedAt;
}

/** Returns what the strategy holds by its own orders: the stored position and the fills since. */
export function readHolding(
  strategy: DeployedStrategy,
  { position, countedFills }: RunnerRuntimeState,
  fills: OwnedFill[],
): { shares: number; newEntries: StrategySignal[] } {
  const added = withoutCounted(fills, countedFills).filter((fill) => isFillOf(strategy, fill));
  const isLongTrade = (fill: OwnedFill) => isEntry(fill) === fill.quantity > 0;
  const [heldLong, heldShort] = [position.side === 'long', position.side === 'short'].map(
    (isHeld) => (isHeld ? position.quantity : 0),
  ) as [number, number];
  // An exit whose entry isn't known must not count as an entry in the opposite direction.
  const long = Math.max(0, heldLong + sumFills(added.filter(isLongTrade)));
  const short = Math.max(0, heldShort - sumFills(added.filter((fill) => !isLongTrade(fill))));
  const newEntries = added.filter(isEntry).flatMap(({ signal }) => signal ?? []);
  return { shares: long - short, newEntries };
}

/** Returns as many of the signed `shares` as `available` covers. */
function limitTo(available: number, shares: number): number {
  if (available * shares <= 0) return 0;
  return Math.sign(shares) * Math.min(Math.abs(shares), Math.abs(available));
}

interface AccountShares {
  /** What the account holds in the symbol. */
  reported: number;
  heldByOthers: number;
  /** By its own orders. */
  heldByStrategy: number;
  /** What the user has bought or sold by hand since the last reading. */
  tradedByUser: number;
  /** The same for the other strategies. */
  tradedByOthers: number;
}

/**
 * Returns the shares that count as the strategy's. By default it takes over all that no other
 * strategy holds. With `ignoreOpenPosition` only what its orders filled counts, as far as the account
 * shows it beside the user's shares.
 */
export function findOwnShares(
  { deployment }: DeployedStrategy,
  state: RunnerRuntimeState,
  { reported, heldByOthers, heldByStrategy, tradedByUser, tradedByOthers }: AccountShares,
): number {
  const unclaimed = reported - heldByOthers;
  if (!deployment.ignoreOpenPosition) {
    // With the opposite sign, the rest only balances another strategy's shares.
    return unclaimed * reported > 0 ? unclaimed : limitTo(unclaimed, heldByStrategy);
  }
  // Shares pass between the user and other strategies without a trade, as when one is stopped.
  const ignored =
    state.ignoredBrokerPosition === null
      ? reported - heldByStrategy
      : state.ignoredBrokerPosition + tradedByUser + tradedByOthers;
  const heldByUser = ignored - heldByOthers;
  // Who sells more than their own shares closes the strategy's.
  const closesStrategy =
    (heldByUser - tradedByUser) * heldByStrategy >= 0 && heldByUser * heldByStrategy < 0;
  return limitTo(closesStrategy ? unclaimed : reported - ignored, heldByStrategy);
}
