/** Strategies as people have them written: entries beyond a level, and exits at a set time. */
import fc from 'fast-check';
import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { etTimeOf } from '../../../app/shared/market-time';

interface CommonPlan {
  symbol: string;
  mode: 'live' | 'manual';
}

export interface EntryPlan extends CommonPlan {
  kind: 'entry';
  /** Where it enters, from the price at the day's start. */
  side: 'above' | 'below';
  percent: number;
  size: { shares: number } | { cash: number };
  /** The bracket that goes to the broker with the entry. */
  stopPercent: number;
  targetPercent: number | null;
  /** Closes the position by its own order at this gain. */
  gainPercent: number | null;
}

export interface FlatPlan extends CommonPlan {
  kind: 'flat';
  /** Minutes after the day's start. */
  minute: number;
}

export type ClientStrategyPlan = EntryPlan | FlatPlan;

const percents = (lowest: number, highest: number) =>
  fc.integer({ min: lowest * 10, max: highest * 10 }).map((tenths) => tenths / 10);

export function clientStrategies(symbols: readonly string[]) {
  const common = {
    symbol: fc.constantFrom(...symbols),
    mode: fc.constantFrom<CommonPlan['mode']>('live', 'live', 'live', 'manual'),
  };
  const entries = fc.record<EntryPlan>({
    kind: fc.constant('entry'),
    ...common,
    side: fc.constantFrom('above', 'below'),
    percent: percents(-0.4, 0.4),
    size: fc.oneof(
      fc.record({ shares: fc.integer({ min: 1, max: 40 }) }),
      fc.record({ cash: fc.integer({ min: 500, max: 5000 }) }),
    ),
    stopPercent: percents(0.2, 2),
    targetPercent: fc.option(percents(0.2, 2)),
    gainPercent: fc.option(percents(0.1, 1)),
  });
  const exits = fc.record<FlatPlan>({
    kind: fc.constant('flat'),
    ...common,
    // People choose round times, so that several strategies act in the same minute.
    minute: fc.constantFrom(5, 10, 15),
  });
  return fc.oneof<fc.MaybeWeightedArbitrary<ClientStrategyPlan>[]>(
    { weight: 3, arbitrary: entries },
    { weight: 1, arbitrary: exits },
  );
}

const timeOf = ({ minute }: FlatPlan, startTime: number) =>
  etTimeOf(startTime + minute * 60_000)!.slice(0, 5);

/** The price beyond which a strategy enters. */
export function levelOf({ percent }: EntryPlan, startPrice: number): number {
  return Math.round(startPrice * (1 + percent / 100) * 100) / 100;
}

const closePosition = (summary: string) => `{
      matched: true,
      title: 'Strategy',
      summary: '${summary}',
      signal: 'exit',
      actions: [{
        type: 'close_position',
        summary: '${summary}',
        payload: {
          orderPayload: { side: 'sell', orderType: 'market', intent: 'exit', quantity: held },
        },
      }],
    }`;

function writeEntry(plan: EntryPlan, startPrice: number): string {
  const { side, size, stopPercent, targetPercent, gainPercent } = plan;
  const order = {
    side: 'buy',
    intent: 'entry',
    orderType: 'market',
    ...('shares' in size ? { quantity: size.shares } : { positionCash: size.cash }),
    enableStopLoss: true,
    stopLoss: { enabled: true, percent: stopPercent },
    ...(targetPercent && {
      enableTakeProfit: true,
      takeProfit: { enabled: true, percent: targetPercent },
    }),
  };
  return `module.exports = {
  metadata: { name: 'Entry', requiredBarSizes: ['1 min'], evaluationCadence: 'bar_update' },
  evaluate(context) {
    const nothing = { matched: false, title: 'Strategy', summary: 'Waits.', actions: [] };
    const held = context.position ? context.position.position : 0;
    if (held > 0) {
      const gain = (context.price / context.position.averageCost - 1) * 100;
      if (gain < ${gainPercent ?? 'Infinity'}) return nothing;
      return ${closePosition('Takes the gain.')};
    }
    if (!(context.price ${side === 'above' ? '>' : '<'} ${levelOf(plan, startPrice)})) return nothing;
    return {
      matched: true,
      title: 'Strategy',
      summary: 'The price is beyond its level.',
      signal: 'long',
      actions: [{
        type: 'live_order',
        summary: 'Buys.',
        payload: { orderPayload: ${JSON.stringify(order)} },
      }],
    };
  },
};`;
}

const writeFlat = (at: string) => `module.exports = {
  metadata: {
    name: 'Flat',
    requiredBarSizes: ['1 min'],
    schedule: { triggers: [{ key: 'flat', at: '${at}', windowSeconds: 30 }] },
  },
  evaluate(context) {
    const held = context.position ? context.position.position : 0;
    if (held <= 0) return { matched: false, title: 'Flat', summary: 'Holds nothing.', actions: [] };
    return ${closePosition('Flat for the day.')};
  },
};`;

/** The strategy as the server stores it. */
export function toDocument(
  plan: ClientStrategyPlan,
  id: string,
  { startPrice, startTime }: { startPrice: number; startTime: number },
): ClientStrategyDocument {
  const time = new Date(startTime).toISOString();
  return {
    id,
    name: id,
    status: 'active',
    runScope: 'symbols',
    symbols: [plan.symbol],
    code: plan.kind === 'entry' ? writeEntry(plan, startPrice) : writeFlat(timeOf(plan, startTime)),
    definition: {
      executionMode: plan.mode,
      initialCash: 10_000,
      trigger: { summary: 'See its code.' },
      entry: { enabled: false, summary: 'See its code.' },
      stopLoss: {
        enabled: true,
        summary: '2 % below the entry.',
        priceReference: 'percent_from_entry',
        percentOffset: -2,
      },
    },
    createdAt: time,
    updatedAt: time,
    version: 1,
  };
}
