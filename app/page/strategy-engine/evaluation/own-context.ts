import type { MarketBar } from '../../../shared/market-bars';
import type {
  StrategyBarSeries,
  StrategyContext,
  StrategySchedule,
  StrategySymbolContext,
} from '../../../shared/strategy-context';
import { createLazyFields } from '../lazy-fields';
import { freezeDeep } from '../plain-data';

interface Original {
  context: StrategyContext;
  copyList: (bars: MarketBar[]) => MarketBar[];
}

/** A list that stands under several names stays one list. */
function createListCopier(): (bars: MarketBar[]) => MarketBar[] {
  const copies = new Map<MarketBar[], MarketBar[]>();
  return (bars) => {
    let copy = copies.get(bars);
    if (!copy) {
      // The first tells of all. The last may have been frozen alone, as the latest bar.
      if (!Object.isFrozen(bars[0])) bars.forEach(Object.freeze);
      copy = bars.slice();
      copies.set(bars, copy);
    }
    return copy;
  };
}

function mapRecord<From, To>(
  record: Record<string, From>,
  map: (value: From) => To,
): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
}

const copySeries = ({ copyList }: Original, series: StrategyBarSeries) =>
  mapRecord(series, copyList);

function copySymbol(original: Original, symbol: StrategySymbolContext): StrategySymbolContext {
  const recentBars = original.copyList(symbol.recentBars);
  const barSeries = copySeries(original, symbol.barSeries);
  freezeDeep([symbol.symbolSnapshot, symbol.daily]);
  return { ...symbol, recentBars, bars: recentBars, barSeries };
}

function copySeriesBySymbol(original: Original): Record<string, StrategyBarSeries> {
  return mapRecord(original.context.barsBySymbol, (series) => copySeries(original, series));
}

type Bulk =
  'recentBars' | 'bars' | 'barSeries' | 'symbols' | 'barsBySymbol' | 'symbolBars' | 'recentBarsCsv';

const bulk: { [Key in Bulk]: (original: Original) => StrategyContext[Key] } = {
  recentBars: ({ context, copyList }) => copyList(context.recentBars),
  bars: ({ context, copyList }) => copyList(context.recentBars),
  barSeries: (original) => copySeries(original, original.context.barSeries),
  symbols: (original) =>
    mapRecord(original.context.symbols, (symbol) => copySymbol(original, symbol)),
  barsBySymbol: copySeriesBySymbol,
  symbolBars: copySeriesBySymbol,
  recentBarsCsv: ({ context }) => context.recentBarsCsv,
};
const defineBulk = createLazyFields<Original, Pick<StrategyContext, Bulk>>(bulk);

/** All but the bulk, read-only. Every strategy on the symbol gets it, so it is gathered once. */
const sharedFields = new WeakMap<StrategyContext, Partial<StrategyContext>>();

function shareFields(context: StrategyContext): Partial<StrategyContext> {
  const known = sharedFields.get(context);
  if (known) return known;
  const shared: Record<string, unknown> = {};
  for (const key of Object.keys(context) as (keyof StrategyContext)[]) {
    if (!(key in bulk)) shared[key] = freezeDeep<unknown>(context[key]);
  }
  sharedFields.set(context, shared);
  return shared;
}

/**
 * The context as one strategy gets it. Its lists of bars are its own, to sort or cut as it likes. All
 * else is shared with the page and the other strategies, so it is made read-only.
 */
export function createOwnContext(
  context: StrategyContext,
  params: Record<string, unknown>,
  schedule: StrategySchedule,
): StrategyContext {
  const own = { ...shareFields(context), params, parameters: params, schedule };
  defineBulk(own, { context, copyList: createListCopier() });
  return own as StrategyContext;
}
