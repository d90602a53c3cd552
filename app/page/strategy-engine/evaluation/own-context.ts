import type {
  StrategyBarSeries,
  StrategyContext,
  StrategySchedule,
  StrategySymbolContext,
} from '../../../shared/strategy-context';
import { createBarCopier } from '../context/symbol-context';
import { defineWhenRead } from '../define-when-read';
import { copyPlainData } from '../plain-data';

function mapRecord<From, To>(
  record: Record<string, From>,
  map: (value: From) => To,
): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
}

/**
 * The context as one strategy gets it. It may sort, cut or mark whatever it finds there: the page
 * and the other strategies have their own. Bars are copied when they are first read.
 */
export function createOwnContext(
  context: StrategyContext,
  params: Record<string, unknown>,
  schedule: StrategySchedule,
): StrategyContext {
  const copyBars = createBarCopier();
  const copySeries = (series: StrategyBarSeries) => mapRecord(series, copyBars);
  const copySymbol = (symbol: StrategySymbolContext): StrategySymbolContext => {
    const recentBars = copyBars(symbol.recentBars);
    return {
      ...symbol,
      latestBar: recentBars.at(-1) ?? null,
      recentBars,
      bars: recentBars,
      barSeries: copySeries(symbol.barSeries),
      symbolSnapshot: { ...symbol.symbolSnapshot },
    };
  };
  const whenRead: { [Key in keyof StrategyContext]?: () => StrategyContext[Key] } = {
    latestBar: () => copyBars(context.recentBars).at(-1) ?? null,
    recentBars: () => copyBars(context.recentBars),
    bars: () => copyBars(context.recentBars),
    barSeries: () => copySeries(context.barSeries),
    symbols: () => mapRecord(context.symbols, copySymbol),
    barsBySymbol: () => mapRecord(context.barsBySymbol, copySeries),
    symbolBars: () => mapRecord(context.symbolBars, copySeries),
    recentBarsCsv: () => context.recentBarsCsv,
  };

  const own: Record<string, unknown> = {};
  for (const key of Object.keys(context) as (keyof StrategyContext)[]) {
    const copy = whenRead[key];
    if (copy) defineWhenRead(own, key, copy);
    else own[key] = copyPlainData<unknown>(context[key]);
  }
  return Object.assign(own as unknown as StrategyContext, { params, parameters: params, schedule });
}
