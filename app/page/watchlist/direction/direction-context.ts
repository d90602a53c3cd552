import type { DirectionContext } from '../../../shared/direction-predictions';
import type { MarketBar } from '../../../shared/market-bars';
import { sessionPhase } from '../../../shared/trading-calendar';
import { buildStrategyContext } from '../../strategy-engine';
import { getMinuteBars } from '../chart-data/minute-bars';
import { getSelectedQuote } from '../chart-data/selected-quote';
import { dayBarsOf, sumVolume } from '../chart-data/session-figures';
import type { Desk } from '../desk/desk';
import type { SelectedQuote } from '../types';

const TABLE_BARS = 50;

export interface DirectionInput {
  symbol: string | null;
  quote: SelectedQuote;
  /** The chart's bar size, which the signal bars don't follow. */
  chartBarSize: string;
  /** One-minute bars of the day, oldest first. */
  signalBars: MarketBar[];
  lastRealtimeUpdate: string | null;
  /** Null while the chart lacks the day. */
  sessionVolume: number | null;
  now?: number;
}

/**
 * Builds the figures that strategies also get, without those of the account. Null without a symbol.
 */
export function buildDirectionContext({
  symbol,
  quote,
  sessionVolume,
  ...market
}: DirectionInput): DirectionContext | null {
  if (!symbol) return null;
  const watchItem = { ...quote, volume: sessionVolume };
  const context = buildStrategyContext({ symbol, watchItem, ...market });
  if (!context) return null;
  const { runtime, session, indicators, priceLevels } = context;
  const { lastPrice, previousClose, changePercent, volume, lastUpdate, lastUpdateEt, status } =
    context.symbolSnapshot;
  const [header, ...lines] = context.recentBarsCsv.split('\n');
  return {
    generatedAt: runtime.generatedAt,
    generatedAtEt: runtime.generatedAtEt,
    marketTimeZone: runtime.marketTimeZone,
    symbolSnapshot: {
      lastPrice,
      previousClose,
      changePercent,
      volume,
      lastUpdate,
      lastUpdateEt,
      status,
    },
    // From the newest price alone: the clock doesn't know whether the market has opened.
    sessionContext: {
      ...session,
      phase: sessionPhase(market.lastRealtimeUpdate ?? quote.lastUpdate),
    },
    indicators,
    priceLevels,
    recentBarsCsv: [header, ...lines.slice(-TABLE_BARS)].join('\n'),
  };
}

/** The context of direction predictions, which the copilot also receives. */
export function readDirectionContext(desk: Desk) {
  const { selectedSymbol: symbol } = desk.list.get();
  const chart = desk.chart.get();
  return buildDirectionContext({
    symbol,
    quote: getSelectedQuote(desk),
    chartBarSize: chart.barSize,
    signalBars: getMinuteBars(desk),
    lastRealtimeUpdate: chart.lastRealtimeUpdate,
    sessionVolume: symbol ? sumVolume(dayBarsOf(chart, symbol)) : null,
  });
}
