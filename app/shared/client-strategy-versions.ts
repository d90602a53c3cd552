import type { ClientStrategyDocument } from './client-strategies';
import { toFiniteNumberOrNull, toMilliseconds } from './value-readers';

/** 0 for a strategy that never got a version. */
export function versionOf({ version }: ClientStrategyDocument): number {
  return toFiniteNumberOrNull(version) ?? 0;
}

/**
 * Whether a strategy that arrives replaces the one that is held: the later change wins. Where the
 * times don't tell, the higher version does.
 */
export function shouldUseIncomingStrategy(
  incoming: ClientStrategyDocument,
  held: ClientStrategyDocument | undefined,
): boolean {
  if (!held) return true;
  const incomingTime = toMilliseconds(incoming.updatedAt);
  const heldTime = toMilliseconds(held.updatedAt);
  if (incomingTime !== null && heldTime !== null && incomingTime !== heldTime) {
    return incomingTime > heldTime;
  }
  return versionOf(incoming) > versionOf(held);
}

/** Newest change first; at the end those whose time nobody knows. */
export function sortStrategiesByUpdatedAt(
  strategies: readonly ClientStrategyDocument[],
): ClientStrategyDocument[] {
  const timeOf = ({ updatedAt }: ClientStrategyDocument) => toMilliseconds(updatedAt) ?? 0;
  return strategies.toSorted((first, second) => timeOf(second) - timeOf(first));
}
