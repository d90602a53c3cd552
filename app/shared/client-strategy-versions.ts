import type { ClientStrategyDocument } from './client-strategies';
import { toFiniteNumberOrNull, toMilliseconds } from './value-readers';

/** Returns 0 for a strategy without a version. */
export function versionOf({ version }: ClientStrategyDocument): number {
  return toFiniteNumberOrNull(version) ?? 0;
}

/**
 * Whether an incoming strategy replaces the stored one: the later update wins. If the times are
 * equal or missing, the higher version wins.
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

/** Most recently updated first; those without a time come last. */
export function sortStrategiesByUpdatedAt(
  strategies: readonly ClientStrategyDocument[],
): ClientStrategyDocument[] {
  const timeOf = ({ updatedAt }: ClientStrategyDocument) => toMilliseconds(updatedAt) ?? 0;
  return strategies.toSorted((first, second) => timeOf(second) - timeOf(first));
}
