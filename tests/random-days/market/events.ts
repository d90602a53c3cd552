import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import type { DayPlan } from '../day/plan';
import { startOf, STRETCH_SECONDS, stretchOf, timeOf } from '../day/times';
import { TICK_MS, type MarketPlan } from './market';

const SECOND_MS = 1000;

/** What the day's plan says about prices and their feed. All of it ends before a night. */
export function toMarketEvents(plan: DayPlan): Omit<MarketPlan, 'seed'> {
  const events = { moves: [], halts: [], feedFaults: [], splits: [] } as {
    [Name in 'moves' | 'halts' | 'feedFaults' | 'splits']: NonNullable<MarketPlan[Name]>[number][];
  };
  if (plan.night?.split) {
    const at = etToInstant(etDateOf(startOf(plan, 1))!)!;
    events.splits.push({ ...plan.night.split, at });
  }
  for (const happening of plan.happenings) {
    const at = timeOf(plan, happening.second);
    const end = timeOf(plan, (stretchOf(happening.second) + 1) * STRETCH_SECONDS);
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
