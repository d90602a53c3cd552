import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { isSameSymbol } from '../../../shared/symbols';
import type { SignalLogEntry } from '../../strategy-engine';
import { getSelectedQuote } from '../chart-data/selected-quote';
import type { Desk } from '../desk/desk';
import { readDirectionContext } from '../direction/direction-context';
import type { VisibleChartBar, WatchlistItem } from '../types';
import { describeAccount, describeOrder, describePositions } from './describe-account';
import { describeNews } from './describe-news';
import type { WatchlistCopilotContext } from './types';

const RECENT_BARS = 120;
const MAX_VISIBLE_BARS = 160;
/** Sent as the visible bars while there is no chart. */
const LAST_BARS = 80;
const MAX_SIGNALS = 12;
const MAX_RUNS = 12;

function describeChart(desk: Desk): WatchlistCopilotContext['chart'] {
  const chart = desk.chart.get();
  const recentBars = desk.strategies
    .get()
    .signalBars.slice(-RECENT_BARS)
    .map(({ date, open, high, low, close, volume }): VisibleChartBar => ({
      date,
      open,
      high,
      low,
      close,
      volume,
    }));
  const visibleBars =
    chart.visibleBars.length > 0 ? chart.visibleBars : recentBars.slice(-LAST_BARS);
  return {
    barSize: chart.shown?.barSize ?? chart.barSize,
    chartType: chart.type,
    lastRealtimeUpdate: chart.lastRealtimeUpdate,
    loading: chart.isLoading,
    hoveredBar: chart.hoveredBar,
    latestBar: recentBars.at(-1) ?? null,
    visibleBars: visibleBars.slice(-MAX_VISIBLE_BARS),
    recentBars,
    aiDirectionContext: readDirectionContext(desk),
  };
}

const describeRow = (item: WatchlistItem): WatchlistCopilotContext['watchlist'][number] => ({
  symbol: item.symbol,
  lastPrice: item.lastPrice,
  previousClose: item.previousClose,
  change: item.change,
  changePercent: item.changePercent,
  volume: item.volume,
  lastUpdate: item.lastUpdate,
  status: item.status,
  realtimeSource: item.realtimeSource,
  marketDataProvider: item.marketDataProvider,
  marketDataMode: item.marketDataMode,
  marketDataDelay: item.marketDataDelay,
});

const describeSignal = (
  signal: SignalLogEntry,
): WatchlistCopilotContext['strategy']['selectedSignals'][number] => ({
  timestamp: signal.timestamp,
  time: signal.timeStr,
  symbol: signal.symbol,
  side: signal.side,
  type: signal.type,
  entry: signal.entry ?? null,
  stop: signal.stop ?? null,
  target: signal.tp1 ?? null,
  vwap: signal.vwap ?? null,
  strategyName: signal.strategyName ?? null,
  summary: signal.summary ?? signal.reason ?? null,
});

const describeRun = ({
  strategy,
  context,
  report,
  waitsFor,
  evaluationKey,
}: ClientStrategyEvaluation): WatchlistCopilotContext['strategy']['activeRuns'][number] => ({
  strategyId: strategy.id,
  strategyName: strategy.name,
  symbol: context.symbol,
  status: strategy.status,
  runScope: strategy.runScope ?? null,
  executionMode: strategy.definition?.executionMode ?? null,
  matched: report?.result.matched ?? null,
  signal: report?.result.signal ?? null,
  summary: report?.error ?? waitsFor ?? report?.result.summary ?? null,
  evaluationKey,
});

/** Collects the screen's current data, for a question to an agent. */
export function buildCopilotContext(desk: Desk): WatchlistCopilotContext {
  const now = Date.now();
  const { items, selectedSymbol } = desk.list.get();
  const chart = desk.chart.get();
  const broker = desk.broker.get();
  const { signals, runs } = desk.strategies.get();
  const quote = getSelectedQuote(desk);
  const isSelected = ({ symbol }: { symbol: string }) => isSameSymbol(symbol, selectedSymbol ?? '');
  return {
    generatedAt: new Date(now).toISOString(),
    selectedSymbol,
    chart: describeChart(desk),
    marketData: {
      liveStatus: chart.liveStatus,
      lastRealtimeUpdate: chart.lastRealtimeUpdate,
      selectedSymbolStatus: quote.status,
      selectedSymbolProvider: quote.provider,
      selectedSymbolMode: quote.dataMode,
      selectedSymbolDelay: quote.dataDelay,
    },
    watchlist: [...items.values()]
      .sort((first, second) => first.symbol.localeCompare(second.symbol))
      .map(describeRow),
    portfolio: describeAccount(broker),
    positions: describePositions(broker, selectedSymbol),
    orders: {
      selectedSymbol: broker.activeOrders.filter(isSelected).map(describeOrder),
      active: broker.activeOrders.map(describeOrder),
    },
    strategy: {
      selectedSignals: signals
        .filter((signal) => isSelected(signal) && signal.source === 'CLIENT_STRATEGY')
        .slice(0, MAX_SIGNALS)
        .map(describeSignal),
      activeRuns: runs.slice(0, MAX_RUNS).map(describeRun),
    },
    news: describeNews(desk.news.get(), now),
  };
}
