/*
 * Turns a plan into the source text of a CommonJS module with `metadata` and an `evaluate(context,
 * sdk)` function. What stands in `${...}` is fixed when the text is written; the rest runs at each
 * evaluation, so the helpers return snippets that rely on names such as `price`, `held` or `own`
 * being declared around them. `writeCode` picks the writer for the plan's kind, and the writers
 * share the snippets for entering, closing and measuring the position. In the written code the
 * order of statements is the priority, since the first `return` ends the run.
 */
import { etTimeOf } from '../../../app/shared/market-time';
import { sidesOf, type ClientStrategyPlan, type Direction, type EntryTerms, type PlanOf } from '.';
import type { DayPlan } from '../day/plan';
import { PAIR, SYMBOLS } from '../day/symbols';
import { startOf, timeOf } from '../day/times';
import type { Market } from '../market/market';
import { stopRules } from './conditions';

/** What a strategy enters that closes it minutes later. */
const VISIT: EntryTerms = {
  size: { shares: 5 },
  stopPercent: 1,
  targetPercent: null,
  limitPercent: null,
};

/** From a first set time to the last one: whoever has rejected that exit is asked again. */
const EARLIER_MINUTES = 4;

const closeAll = `{
      matched: true,
      title: 'Strategy',
      summary: 'Closes all.',
      signal: 'exit',
      actions: [{
        type: 'close_position',
        summary: 'Closes all.',
        payload: { orderPayload: { orderType: 'market', intent: 'exit' } },
      }],
    }`;

/**
 * The quantity has no sign, so a short position of -5 also gives 5. Without a position of its own
 * it is 0.
 */
const closeOwn = `sdk.actions.signal('exit', 'Closes its own.', {
      orderPayload: { quantity: Math.abs(context.ownPosition?.position ?? 0) },
    })`;

/**
 * The rules test a note with `!sdk.state.get(...)`, so a note set to undefined or null counts as
 * none.
 */
const forgetting = {
  delete: (name: string) => `delete sdk.state.${name}`,
  undefined: (name: string) => `sdk.state.${name} = undefined`,
  null: (name: string) => `sdk.state.set('${name}', null)`,
};

/**
 * Counts in the day's direction: on a short day a position of -30 gives 30, and shares held long
 * give less than 0. No position gives -0 there, which still passes `held === 0`.
 */
const writeHeld = (direction: Direction) =>
  `const held = ${direction === 'long' ? '' : '-'}(context.position?.position ?? 0);`;

/** A short sale would close shares that the user holds, and can't add to a short position. */
const writeMayEnter = (direction: Direction) => (direction === 'long' ? 'true' : '(held === 0)');

/**
 * Returns an expression to stand after `return`. Only with a `limitPercent` does it read `price`,
 * so the flat and turns code can do without declaring that, as VISIT has none.
 */
function writeEntry(
  { size, stopPercent, targetPercent, limitPercent }: EntryTerms,
  direction: Direction,
): string {
  const order = {
    side: sidesOf[direction][0],
    intent: 'entry',
    ...('shares' in size ? { quantity: size.shares } : { positionCash: size.cash }),
    stopLoss: { percent: stopPercent },
    ...(targetPercent && { takeProfit: { percent: targetPercent } }),
  };
  // Multiplying by about 100 and dividing after the rounding gives whole cents. For a long entry
  // at a price of 50, 0.2 gives 99.8 and a limit of 49.9, while -0.2 gives 100.2 and a stop at
  // 50.1. Short entries mirror this.
  const percent = 100 + (limitPercent ?? 0) * (direction === 'long' ? -1 : 1);
  const [type, name] = (limitPercent ?? 0) < 0 ? ['stop', 'stopPrice'] : ['limit', 'limitPrice'];
  return `sdk.actions.signal('${direction}', 'Enters.', {
      orderPayload: {
        ...${JSON.stringify(order)},
        ${limitPercent === null ? '' : `orderType: '${type}', ${name}: Math.round(price * ${percent}) / 100,`}
      },
    })`;
}

function writeRules(
  { entry, exits, forgetsBy }: PlanOf<'rules'>,
  day: DayPlan,
  market: Market,
): string {
  const { direction } = day;
  // Looked up by `context.symbol` when the code runs, as a strategy that follows the selection has
  // no fixed symbol. For a symbol without a price here, the comparisons would be with NaN and
  // never hold.
  const startPrices = Object.fromEntries(
    [...SYMBOLS, PAIR].map((symbol) => [symbol, market.priceAt(symbol, startOf(day, 0))]),
  );
  const limit = `orderType: 'limit', limitPrice: Math.round(price * ${direction === 'long' ? 100.1 : 99.9}) / 100`;
  // A half is rounded up, so 5 shares close 3 and a single one still closes. Its note is set
  // before the order is returned, so it isn't asked for again even if it doesn't fill; the index
  // keeps the notes of several exits apart. The other parts keep no note and ask again while their
  // condition holds.
  const written = exits.map(({ when, part }, index) => {
    if (part === 'all') return `if (held > 0 && ${when}) return ${closeAll};`;
    const terms = `quantity: Math.ceil(held / ${part === 'all at a limit' ? 1 : 2}), ${part === 'half' ? '' : limit}`;
    const close = `return sdk.actions.signal('exit', 'Closes ${part}.', { orderPayload: { ${terms} } });`;
    if (part === 'all at a limit') return `if (held > 0 && ${when}) ${close}`;
    const name = `closed${index}`;
    return `
    if (held <= 0) ${forgetting[forgetsBy](name)};
    if (held > 0 && !sdk.state.get('${name}') && ${when}) {
      sdk.state.set('${name}', true);
      ${close}
    }`;
  });
  // The half step leaves room for a size in cash, which changes with the price. With 1000 at a
  // price of 50 the size is 20; at 49 it is 20.4, and the 20 held must not count as too few. With
  // 10 shares and 3 steps the bound is 25: it enters at 0, 10 and 20.
  if (entry) {
    const { when, size, steps } = entry;
    written.push(`
    const size = ${'shares' in size ? size.shares : `${size.cash} / price`};
    const isWanted = ${when};
    if (isWanted && ${writeMayEnter(direction)} && held < size * ${steps - 0.5})
      return ${writeEntry(entry, direction)};
    const actions = [{ type: 'cancel_order', summary: 'Waits no longer.' }];
    if (!isWanted) return { matched: true, title: 'Rules', summary: 'Cancels.', actions };`);
  }
  // Found by the text of the condition: one that names `closes` otherwise must change this test
  // too, or it sees only the previous close.
  const readsDays = entry?.when.includes('closes');
  return `module.exports = {
  metadata: {
    name: 'Rules',
    requiredBarSizes: ['1 min'${readsDays ? ", '1 day'" : ''}],
    evaluationCadence: 'bar_update',
  },
  evaluate(context, sdk) {
    const { price, position, previousClose } = context;
    const startPrices = ${JSON.stringify(startPrices)};
    const startPrice = startPrices[context.symbol];
    const otherSymbol = ${JSON.stringify(SYMBOLS)}.find((symbol) => symbol !== context.symbol);
    const other = sdk.symbols.get(context, otherSymbol);
    const otherStartPrice = startPrices[otherSymbol];
    ${writeHeld(direction)}
    const gain = position && (price / position.averageCost - 1) * Math.sign(position.position) * 100;
    const high = Math.max(sdk.state.get('high') ?? 0, price);
    sdk.state.set('high', high);
    const closes = [previousClose];
    ${readsDays ? "closes.push(...sdk.bars.forSize(context, '1 day').slice(-5).map((bar) => bar.close));" : ''}
    ${written.join('\n    ')}
  },
};`;
}

function writeFlat(
  { minute, entersBefore, hasEarlierTime, closes }: PlanOf<'flat'>,
  day: DayPlan,
): string {
  const { direction } = day;
  const time = timeOf(day, minute * 60);
  // The entry can fall on either side of the early close. For a close at 10:15 that one is at
  // 10:11, and the entry at 10:03 or 10:14.
  const writeTrigger = (key: string, minutesBefore: number) => {
    const at = etTimeOf(time - minutesBefore * 60_000)!.slice(0, 5);
    return `{ key: '${key}', at: '${at}', windowSeconds: 30 },`;
  };
  // Each trigger other than `enter` closes, so a new key needs its own branch before the last
  // return.
  return `module.exports = {
  metadata: {
    name: 'Flat',
    requiredBarSizes: ['1 min'],
    schedule: {
      triggers: [
        ${writeTrigger('flat', 0)}
        ${hasEarlierTime ? writeTrigger('early', EARLIER_MINUTES) : ''}
        ${entersBefore ? writeTrigger('enter', entersBefore) : ''}
      ],
    },
  },
  evaluate(context, sdk) {
    ${writeHeld(direction)}
    if (sdk.schedule.isTrigger('enter'))
      return ${writeMayEnter(direction)} ? ${writeEntry(VISIT, direction)} : undefined;
    // Many people's code closes without a look whether there is anything.
    return ${closes === 'all' ? `held < 0 && !context.ownPosition ? undefined : ${closeAll}` : closeOwn};
  },
};`;
}

/**
 * The state alone tells the turns apart: it is noted before the order is returned, whether or not
 * that fills. A bar on which it may not enter leaves the note as it was, so the next one tries
 * again.
 */
const writeTurns = ({ barMinutes }: PlanOf<'turns'>, { direction }: DayPlan): string =>
  `module.exports = {
  metadata: { name: 'Turns', requiredBarSizes: ['${barMinutes} mins'] },
  evaluate(context, sdk) {
    ${writeHeld(direction)}
    if (!sdk.state.hasEntered) {
      // Others have sold more short, and a purchase would close that.
      if (held < 0 || !${writeMayEnter(direction)}) return;
      sdk.state.hasEntered = true;
      return ${writeEntry(VISIT, direction)};
    }
    sdk.state.hasEntered = false;
    return ${closeOwn};
  },
};`;

/**
 * The day is noted before the entry is returned, so an entry that never fills isn't repeated that
 * day. A run that may not enter notes nothing. `today` has to come before the block that moves the
 * stop-loss, which reads it.
 */
const writeDaily = ({ limitPercent, movesStop }: PlanOf<'daily'>, { direction }: DayPlan): string =>
  `module.exports = {
  metadata: { name: 'Daily', requiredBarSizes: ['1 min', '1 day'] },
  evaluate(context, sdk) {
    const { price, ownPosition: own } = context;
    ${writeHeld(direction)}
    const today = context.nowEt.slice(0, 10);
    ${movesStop ? writeMovedStop(movesStop, direction) : ''}
    if (sdk.state.asked === today || !${writeMayEnter(direction)}) return;
    sdk.state.asked = today;
    return ${writeEntry({ ...VISIT, limitPercent }, direction)};
  },
};`;

/**
 * With a position of its own this block always returns, so no entry follows. A rule that yields
 * false becomes 0 and undefined becomes NaN; neither passes `stopPrice > 0`. The noted stop
 * prevents asking twice for the same price, and `behind each minute` builds on it: long at 50 it
 * notes 49.8, and at 49.9 it keeps that rather than 49.7. It is deleted once nothing is held, so
 * that the next position starts afresh.
 */
const writeMovedStop = (rule: keyof typeof stopRules, direction: Direction) => `if (own) {
      const gain = (price / own.averageCost - 1) * Math.sign(own.position) * 100;
      const days = sdk.bars.forSize(context, '1 day').filter((bar) => bar.date.slice(0, 10) < today);
      const stopPrice = Math.round((${stopRules[rule](direction)}) * 100) / 100;
      const isBehind = stopPrice > 0 && stopPrice ${direction === 'long' ? '<' : '>'} price;
      if (!context.session.isOpen || !isBehind || stopPrice === sdk.state.get('stop')) return;
      sdk.state.set('stop', stopPrice);
      const orderPayload = { orderType: 'stop', stopPrice, quantity: Math.abs(own.position) };
      return sdk.actions.signal('exit', 'Moves its stop-loss.', { orderPayload });
    }
    delete sdk.state.stop;`;

export function writeCode(plan: ClientStrategyPlan, day: DayPlan, market: Market): string {
  switch (plan.kind) {
    case 'rules':
      return writeRules(plan, day, market);
    case 'flat':
      return writeFlat(plan, day);
    case 'turns':
      return writeTurns(plan, day);
    case 'daily':
      return writeDaily(plan, day);
  }
}
