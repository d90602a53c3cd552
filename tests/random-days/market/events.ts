import { DAY_MINUTES, type Happening } from '../day/plan';
import { TICK_MS, type MarketPlan } from './market';

const SECOND_MS = 1000;

/** What the day's plan says about prices and their feed. All of it ends with the day. */
export function toMarketEvents(
  happenings: readonly Happening[],
  startTime: number,
): Omit<MarketPlan, 'seed'> {
  const events = { moves: [], halts: [], feedFaults: [] } as {
    [Name in 'moves' | 'halts' | 'feedFaults']: NonNullable<MarketPlan[Name]>[number][];
  };
  const end = startTime + DAY_MINUTES * 60 * SECOND_MS;
  for (const happening of happenings) {
    const at = startTime + happening.second * SECOND_MS;
    const periodOf = (seconds: number) => ({
      from: at,
      to: Math.min(end, at + seconds * SECOND_MS),
    });
    switch (happening.kind) {
      case 'price jumps':
        events.moves.push({ ...happening, at });
        break;
      case 'price is wrong for a moment': {
        const { symbol, percent } = happening;
        const back = (1 / (1 + percent / 100) - 1) * 100;
        events.moves.push({ symbol, percent, at }, { symbol, percent: back, at: at + TICK_MS });
        break;
      }
      case 'trading halts':
        events.halts.push({ symbol: happening.symbol, ...periodOf(happening.seconds) });
        break;
      case 'live prices come late':
        events.feedFaults.push({ ...periodOf(happening.seconds), isMissing: false });
        break;
      case 'live prices are missing':
        events.feedFaults.push({ ...periodOf(happening.seconds), isMissing: true });
    }
  }
  return events;
}
