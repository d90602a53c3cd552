/** Strategies as people have them written: entries beyond a level, and exits at a set time. */
import fc from 'fast-check';
import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { etTimeOf } from '../../../app/shared/market-time';
import { STRETCH_SECONDS } from '../day/times';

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
  /** Closes it, too, when the price is back on the other side of its level. */
  leavesAtLevel: boolean;
  /** Buys again each minute, until it holds this many times its size. */
  steps: number;
}

export interface FlatPlan extends CommonPlan {
  kind: 'flat';
  /** Minutes after the day's start, without a night. */
  minute: number;
  /** Buys the position a minute before. */
  buysBefore: boolean;
}

/** What a strategy buys that sells it a minute later. */
export const VISIT = { shares: 5, stopPercent: 1 };

/**
 * Buys when the price has halved or doubled since the day before. It never does, but an overnight
 * split makes it seem so wherever old and new prices mix.
 */
export interface GapPlan extends CommonPlan {
  kind: 'gap';
}

export type ClientStrategyPlan = EntryPlan | FlatPlan | GapPlan;

const percents = (lowest: number, highest: number) =>
  fc.integer({ min: lowest * 10, max: highest * 10 }).map((tenths) => tenths / 10);

export function clientStrategies(symbols: readonly string[], stretches: number) {
  const common = {
    symbol: fc.constantFrom(...symbols),
    mode: fc.constantFrom<CommonPlan['mode']>('live', 'live', 'live', 'manual'),
  };
  const entries = fc.record<EntryPlan>({
    kind: fc.constant('entry'),
    ...common,
    side: fc.constantFrom('above', 'below'),
    percent: percents(-0.3, 0.3),
    size: fc.oneof(
      fc.record({ shares: fc.integer({ min: 1, max: 40 }) }),
      fc.record({ cash: fc.integer({ min: 500, max: 5000 }) }),
    ),
    // Close enough to be reached in the course of a day.
    stopPercent: percents(0.1, 1),
    targetPercent: fc.option(percents(0.1, 1)),
    gainPercent: fc.option(percents(0.1, 0.5)),
    leavesAtLevel: fc.boolean(),
    steps: fc.constantFrom(1, 1, 1, 2, 3),
  });
  const exits = fc.record<FlatPlan>({
    kind: fc.constant('flat'),
    ...common,
    // People choose round times, so that several strategies act in the same minute.
    minute: fc
      .tuple(fc.constantFrom(5, 10, 15), fc.nat({ max: stretches - 1 }))
      .map(([minute, stretch]) => minute + (stretch * STRETCH_SECONDS) / 60),
    buysBefore: fc.boolean(),
  });
  const others = fc.oneof<fc.MaybeWeightedArbitrary<ClientStrategyPlan>[]>(
    { weight: 3, arbitrary: entries },
    { weight: 1, arbitrary: exits },
    { weight: stretches - 1, arbitrary: fc.record({ kind: fc.constant('gap'), ...common }) },
  );
  return fc
    .tuple(entries, fc.array(others, { minLength: 1, maxLength: 4 }))
    .map(([first, rest]) => [first, ...rest]);
}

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
  const { side, size, stopPercent, targetPercent, gainPercent, leavesAtLevel, steps } = plan;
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
    const isBeyond = context.price ${side === 'above' ? '>' : '<'} ${levelOf(plan, startPrice)};
    if (held > 0) {
      const gain = (context.price / context.position.averageCost - 1) * 100;
      if (gain >= ${gainPercent ?? 'Infinity'}) return ${closePosition('Takes the gain.')};
      if (${leavesAtLevel} && !isBeyond) return ${closePosition('The price is back.')};
    }
    const size = ${'shares' in size ? size.shares : `${size.cash} / context.price`};
    if (!isBeyond || held > size * ${steps - 0.5}) return nothing;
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

const writeFlat = (at: string, before: string | null) => `module.exports = {
  metadata: {
    name: 'Flat',
    requiredBarSizes: ['1 min'],
    schedule: {
      triggers: [
        { key: 'flat', at: '${at}', windowSeconds: 30 },
        ${before ? `{ key: 'buy', at: '${before}', windowSeconds: 30 },` : ''}
      ],
    },
  },
  evaluate(context, sdk) {
    if (sdk.schedule.isTrigger('buy'))
      return sdk.actions.signal('long', 'Buys for a minute.', {
        orderPayload: {
          side: 'buy',
          quantity: ${VISIT.shares},
          stopLoss: { percent: ${VISIT.stopPercent} },
        },
      });
    const held = context.position ? context.position.position : 0;
    if (held <= 0) return { matched: false, title: 'Flat', summary: 'Holds nothing.', actions: [] };
    return ${closePosition('Flat for the day.')};
  },
};`;

const gapCode = `module.exports = {
  metadata: {
    name: 'Gap',
    requiredBarSizes: ['1 min', '1 day'],
    evaluationCadence: 'bar_update',
  },
  evaluate(context, sdk) {
    const days = sdk.bars.forSize(context, '1 day');
    const closes = [context.previousClose, ...days.slice(-5).map((bar) => bar.close)];
    const gap = closes.find((close) => context.price < close * 0.6 || context.price > close * 1.6);
    if (!gap) return;
    return sdk.actions.signal('long', 'A gap from ' + gap, {
      orderPayload: { side: 'buy', quantity: 1, stopLoss: { percent: 1 } },
    });
  },
};`;

const clockOf = (time: number) => etTimeOf(time)!.slice(0, 5);

function writeCode(
  plan: ClientStrategyPlan,
  { startPrice, timeOf }: { startPrice: number; timeOf: (second: number) => number },
): string {
  switch (plan.kind) {
    case 'entry':
      return writeEntry(plan, startPrice);
    case 'flat':
      return writeFlat(
        clockOf(timeOf(plan.minute * 60)),
        plan.buysBefore ? clockOf(timeOf(plan.minute * 60) - 60_000) : null,
      );
    case 'gap':
      return gapCode;
  }
}

/** The strategy as the server stores it. */
export function toDocument(
  plan: ClientStrategyPlan,
  id: string,
  day: { startPrice: number; startTime: number; timeOf: (second: number) => number },
): ClientStrategyDocument {
  const time = new Date(day.startTime).toISOString();
  return {
    id,
    name: id,
    status: 'active',
    runScope: 'symbols',
    symbols: [plan.symbol],
    code: writeCode(plan, day),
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
