import type { MarketBar } from '../../../shared/market-bars';
import type {
  StrategyBarSeries,
  StrategyContext,
  StrategySchedule,
  StrategySymbolContext,
} from '../../../shared/strategy-context';
import type { BarFigures } from '../context/bar-figures';
import { createLazyFields, type Computed } from '../lazy-fields';
import { freezeDeep } from '../plain-data';

/**
 * Has no functions of its own: in the built page, one would keep the strategy's last state in memory, which may
 * hold the context before this one, and so all earlier ones.
 */
interface Original {
  context: StrategyContext;
  copies: Map<MarketBar[], MarketBar[]>;
}

/**
 * Frozen copies of the page's lists, for all strategies and contexts. The fields are listed because
 * objects copied by spreading are a hundred times slower to read once frozen.
 */
const frozenLists = new WeakMap<MarketBar[], readonly MarketBar[]>();

function freezeBars(bars: MarketBar[]): readonly MarketBar[] {
  let frozen = frozenLists.get(bars);
  if (!frozen) {
    frozen = bars.map(({ date, open, high, low, close, volume }) =>
      Object.freeze({ date, open, high, low, close, volume }),
    );
    frozenLists.set(bars, frozen);
  }
  return frozen;
}

/** A list that is passed several times is copied once. */
function copyList({ copies }: Original, bars: MarketBar[]): MarketBar[] {
  let copy = copies.get(bars);
  if (!copy) {
    copy = freezeBars(bars).slice();
    copies.set(bars, copy);
  }
  return copy;
}

const copyLatest = ({ recentBars }: StrategySymbolContext | StrategyContext) =>
  freezeBars(recentBars).at(-1) ?? null;

function mapRecord<From, To>(
  record: Record<string, From>,
  map: (value: From) => To,
): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
}

const copySeries = (original: Original, series: StrategyBarSeries) =>
  mapRecord(series, (bars) => copyList(original, bars));

function copySymbol(original: Original, symbol: StrategySymbolContext): StrategySymbolContext {
  const recentBars = copyList(original, symbol.recentBars);
  const barSeries = copySeries(original, symbol.barSeries);
  freezeDeep([symbol.symbolSnapshot, symbol.daily]);
  return { ...symbol, latestBar: copyLatest(symbol), recentBars, bars: recentBars, barSeries };
}

function copySeriesBySymbol(original: Original): Record<string, StrategyBarSeries> {
  return mapRecord(original.context.barsBySymbol, (series) => copySeries(original, series));
}

/** Read from the page's context only if the strategy reads them. */
const lazyFields = {
  latestBar: ({ context }) => copyLatest(context),
  recentBars: (original) => copyList(original, original.context.recentBars),
  bars: (original) => copyList(original, original.context.recentBars),
  barSeries: (original) => copySeries(original, original.context.barSeries),
  symbols: (original) =>
    mapRecord(original.context.symbols, (symbol) => copySymbol(original, symbol)),
  barsBySymbol: copySeriesBySymbol,
  symbolBars: copySeriesBySymbol,
  vwap: ({ context }) => context.vwap,
  sessionVwap: ({ context }) => context.sessionVwap,
  session: ({ context }) => freezeDeep(context.session),
  indicators: ({ context }) => freezeDeep(context.indicators),
  priceLevels: ({ context }) => freezeDeep(context.priceLevels),
  recentBarsCsv: ({ context }) => context.recentBarsCsv,
} satisfies Partial<Computed<Original, StrategyContext>> & Computed<Original, BarFigures>;
const defineLazyFields = createLazyFields<Original, Pick<StrategyContext, keyof typeof lazyFields>>(
  lazyFields,
);

/** The other, read-only fields. All strategies on the symbol share them, so they are built once. */
const sharedFields = new WeakMap<StrategyContext, Partial<StrategyContext>>();

function shareFields(context: StrategyContext): Partial<StrategyContext> {
  const known = sharedFields.get(context);
  if (known) return known;
  const shared: Record<string, unknown> = {};
  for (const key of Object.keys(context) as (keyof StrategyContext)[]) {
    if (!(key in lazyFields)) shared[key] = freezeDeep<unknown>(context[key]);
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
  defineLazyFields(own, { context, copies: new Map() });
  return own as StrategyContext;
}
