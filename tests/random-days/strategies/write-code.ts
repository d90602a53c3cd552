import { etTimeOf } from '../../../app/shared/market-time';
import type { EntryRule, FlatPlan, RulesPlan, StrategyDay } from '.';
import { conditionOf } from './conditions';

/** What a strategy buys that sells it a minute later. */
export const VISIT = { shares: 5, stopPercent: 1 };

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

const forgetting = {
  delete: (name: string) => `delete sdk.state.${name}`,
  undefined: (name: string) => `sdk.state.${name} = undefined`,
  null: (name: string) => `sdk.state.set('${name}', null)`,
};

function writeEntry({ when, size, stopPercent, targetPercent, steps }: EntryRule, start: number) {
  const order = {
    side: 'buy',
    intent: 'entry',
    orderType: 'market',
    ...('shares' in size ? { quantity: size.shares } : { positionCash: size.cash }),
    stopLoss: { percent: stopPercent },
    ...(targetPercent && { takeProfit: { percent: targetPercent } }),
  };
  return `
    const size = ${'shares' in size ? size.shares : `${size.cash} / price`};
    if ((${conditionOf(when).write(when, start)}) && held < size * ${steps - 0.5})
      return sdk.actions.signal('long', 'Buys.', { orderPayload: ${JSON.stringify(order)} });`;
}

export function writeRules(
  { entry, exits, forgetsBy }: RulesPlan,
  { startPrice }: StrategyDay,
): string {
  const written = exits.map(({ when, part }, index) => {
    const condition = conditionOf(when).write(when, startPrice);
    if (part === 'all')
      return `if (held > 0 && ${condition}) return ${closePosition('Sells all.')};`;
    const name = `sold${index}`;
    return `
    if (held <= 0) ${forgetting[forgetsBy](name)};
    if (held > 0 && !sdk.state.get('${name}') && ${condition}) {
      sdk.state.set('${name}', true);
      const orderPayload = { side: 'sell', quantity: Math.ceil(held / 2) };
      return sdk.actions.signal('exit', 'Sells a half.', { orderPayload });
    }`;
  });
  const readsDays = entry?.when.kind === 'price has halved or doubled';
  return `module.exports = {
  metadata: {
    name: 'Rules',
    requiredBarSizes: ['1 min'${readsDays ? ", '1 day'" : ''}],
    evaluationCadence: 'bar_update',
  },
  evaluate(context, sdk) {
    const { price, position, previousClose } = context;
    const held = position ? position.position : 0;
    const gain = position ? (price / position.averageCost - 1) * 100 : null;
    const high = Math.max(sdk.state.get('high') ?? 0, price);
    sdk.state.set('high', high);
    const closes = [previousClose];
    ${readsDays ? "closes.push(...sdk.bars.forSize(context, '1 day').slice(-5).map((bar) => bar.close));" : ''}
    ${written.join('\n    ')}${entry ? writeEntry(entry, startPrice) : ''}
  },
};`;
}

export function writeFlat({ minute, buysBefore }: FlatPlan, { timeOf }: StrategyDay): string {
  const clockOf = (time: number) => etTimeOf(time)!.slice(0, 5);
  const time = timeOf(minute * 60);
  return `module.exports = {
  metadata: {
    name: 'Flat',
    requiredBarSizes: ['1 min'],
    schedule: {
      triggers: [
        { key: 'flat', at: '${clockOf(time)}', windowSeconds: 30 },
        ${buysBefore ? `{ key: 'buy', at: '${clockOf(time - 60_000)}', windowSeconds: 30 },` : ''}
      ],
    },
  },
  evaluate(context, sdk) {
    if (sdk.schedule.isTrigger('buy'))
      return sdk.actions.signal('long', 'Buys for a minute.', {
        orderPayload: {
          side: 'buy',
          intent: 'entry',
          quantity: ${VISIT.shares},
          stopLoss: { percent: ${VISIT.stopPercent} },
        },
      });
    const held = context.position ? context.position.position : 0;
    if (held <= 0) return { matched: false, title: 'Flat', summary: 'Holds nothing.', actions: [] };
    return ${closePosition('Flat for the day.')};
  },
};`;
}
