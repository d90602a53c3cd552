/** Decides whether a socket event belongs to the current subscription. */
import type { LiveBarStatusEvent } from '../../../../shared/live-bars';
import type { ChartLiveSubscription } from '../types';

type Event = Pick<LiveBarStatusEvent, 'symbol' | 'barSize' | 'provider' | 'fallbackFrom'>;
type Held = ChartLiveSubscription | null;

function isSamePair(event: Event, held: Held): held is ChartLiveSubscription {
  return event.symbol === held?.symbol && event.barSize === held.barSize;
}

export function matchesChartLiveBar(event: Event, held: Held): boolean {
  return isSamePair(event, held) && (!held.provider || event.provider === held.provider);
}

/** Also accepts a status without a provider, and one from the fallback provider. */
export function matchesChartLiveStatus(event: Event, held: Held): boolean {
  if (!isSamePair(event, held)) return false;
  return (
    matchesChartLiveBar(event, held) || !event.provider || event.fallbackFrom === held.provider
  );
}
