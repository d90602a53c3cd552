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

/** A list that is passed several times is copied once. */
function createListCopier(): (bars: MarketBar[]) => MarketBar[] {
  const copies = new Map<MarketBar[], MarketBar[]>();
  return (bars) => {
    let copy = copies.get(bars);
    if (!copy) {
      // If the first bar is frozen, all are. The last may be frozen alone, as the latest bar.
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

type CopiedField =
  'recentBars' | 'bars' | 'barSeries' | 'symbols' | 'barsBySymbol' | 'symbolBars' | 'recentBarsCsv';

const copiedFields: { [Key in CopiedField]: (original: Original) => StrategyContext[Key] } = {
  recentBars: ({ context, copyList }) => copyList(context.recentBars),
  bars: ({ context, copyList }) => copyList(context.recentBars),
  barSeries: (original) => copySeries(original, original.context.barSeries),
  symbols: (original) =>
    mapRecord(original.context.symbols, (symbol) => copySymbol(original, symbol)),
  barsBySymbol: copySeriesBySymbol,
  symbolBars: copySeriesBySymbol,
  recentBarsCsv: ({ context }) => context.recentBarsCsv,
};
const defineCopiedFields = createLazyFields<Original, Pick<StrategyContext, CopiedField>>(
  copiedFields,
);

/** The read-only fields. All strategies on the symbol share them, so they are built once. */
const sharedFields = new WeakMap<StrategyContext, Partial<StrategyContext>>();

function shareFields(context: StrategyContext): Partial<StrategyContext> {
  const known = sharedFields.get(context);
  if (known) return known;
  const shared: Record<string, unknown> = {};
  for (const key of Object.keys(context) as (keyof StrategyContext)[]) {
    if (!(key in copiedFields)) shared[key] = freezeDeep<unknown>(context[key]);
  }
  sharedFields.set(context, shared);
  return shared;
}

/**
 * Creates the context of one strategy. Its bar lists are copies, which it may sort or truncate. The
 * rest is shared with the page and the other strategies, and is therefore read-only.
 */
export function createStrategyContext(
  context: StrategyContext,
  params: Record<string, unknown>,
  schedule: StrategySchedule,
): StrategyContext {
  const own = { ...shareFields(context), params, parameters: params, schedule };
  defineCopiedFields(own, { context, copyList: createListCopier() });
  return own as StrategyContext;
}
