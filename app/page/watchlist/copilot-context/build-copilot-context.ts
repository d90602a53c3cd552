/*
 * Takes a snapshot of the desk as plain data to go with a question to an agent.
 * `buildCopilotContext` reads the stores and the clock once, then hands the desk, or the part
 * needed, to one describer per topic. These cut long lists to fixed limits and turn many missing
 * values into null. Nothing is written back to the desk.
 */
import { etDateOf, etMinutesOfDay, etTimeOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { isSameSymbol } from '../../../shared/symbols';
import { regularCloseOn } from '../../../shared/trading-calendar';
import { readDayPhase } from '../../foundation/readouts';
import type { SignalLogEntry } from '../../strategy-engine';
import { toVisibleBar } from '../chart/visible-bars';
import { getMinuteBars } from '../chart-data/minute-bars';
import { getSelectedQuote } from '../chart-data/selected-quote';
import type { Desk } from '../desk/desk';
import { readDirectionContext } from '../direction/direction-context';
import {
  describeAccount,
  describeOrder,
  describePositions,
  describeTrades,
} from './describe-account';
import { describeNews } from './describe-news';
import { describeQuotes } from './describe-quotes';

/**
 * Counted in one-minute bars, so up to two hours if no minute is missing.
 */
const RECENT_BARS = 120;
/**
 * Limits what a chart zoomed far out can add; the newest bars are kept.
 */
const MAX_VISIBLE_BARS = 160;
/** Sent as the visible bars while there is no chart. */
const LAST_BARS = 80;
const MAX_SIGNALS = 12;
const MAX_RUNS = 12;

function describeChart(desk: Desk) {
  const chart = desk.chart.get();
  // Bars run from oldest to newest, so the negative slice keeps the newest 120, and `at(-1)` below
  // is the latest.
  const recentBars = getMinuteBars(desk).slice(-RECENT_BARS).map(toVisibleBar);
  const visibleBars =
    chart.visibleBars.length > 0 ? chart.visibleBars : recentBars.slice(-LAST_BARS);
  // The bar size of the chart shown takes precedence over the chosen one, which stands in while no
  // chart is shown.
  return {
    barSize: chart.shown?.barSize ?? chart.barSize,
    chartType: chart.type,
    lastRealtimeUpdate: chart.lastRealtimeUpdate,
    loading: chart.isLoading,
    hoveredBar: chart.hoveredBar,
    /** That of the latest bar, too. `barSize` is the chart's. */
    recentBarSize: '1 min',
    latestBar: recentBars.at(-1) ?? null,
    visibleBars: visibleBars.slice(-MAX_VISIBLE_BARS),
    recentBars,
    aiDirectionContext: describeDirection(desk),
  };
}

function describeSession(now: number) {
  // As in the header.
  const phase = readDayPhase(new Date(now));
  // The close is looked up by date and counted in minutes of the day, like the time. With a close
  // at 960 (16:00), 14:00 is minute 840 and leaves 120. In other phases the member is null.
  return {
    phase,
    nowEt: `${etDateOf(now)} ${etTimeOf(now)} ET`,
    minutesUntilClose:
      phase === 'regular' ? regularCloseOn(etDateOf(now)!) - etMinutesOfDay(now)! : null,
  };
}

/**
 * Omits what other members state as the screen shows it: the quote, and the session, which is
 * estimated here from the newest price. For JSON output only.
 */
function describeDirection(desk: Desk) {
  const context = readDirectionContext(desk);
  if (!context) return null;
  const estimates = ['phase', 'timeBucket', 'isOpen', 'minutesSinceOpen', 'minutesUntilClose'];
  // Drops the estimated members by name and keeps the rest, so a new estimate in the session
  // context must be added to the list above to be left out.
  const levels = Object.entries(context.sessionContext).filter(([key]) => !estimates.includes(key));
  // The undefined member overrides the one from the spread, and JSON drops it.
  return {
    ...context,
    symbolSnapshot: undefined,
    sessionContext: Object.fromEntries(levels),
  };
}

/**
 * Missing figures become null, since JSON would drop undefined members. Of the targets, only `tp1`
 * is sent.
 */
const describeSignal = (signal: SignalLogEntry) => ({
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

/**
 * The summary takes the first text there is: an error, then what the run waits for, then the
 * result. Without a report, `matched` is null, which differs from false.
 */
const describeRun = ({
  strategy,
  context,
  report,
  waitsFor,
  evaluationKey,
}: ClientStrategyEvaluation) => ({
  strategyId: strategy.id,
  strategyName: strategy.name,
  symbol: context.symbol,
  status: strategy.status,
  runScope: strategy.runScope ?? null,
  executionMode: strategy.definition?.executionMode ?? null,
  matched: report?.result.matched ?? null,
  signal: report?.result.signal ?? null,
  summary: report?.error ?? waitsFor?.text ?? report?.result.summary ?? null,
  evaluationKey,
});

/** The workspace data sent along with a question to an agent. The server reads it by these names. */
export type WatchlistCopilotContext = ReturnType<typeof buildCopilotContext>;

export function buildCopilotContext(desk: Desk) {
  // Read once, so that the session, the age of the news and `generatedAt` refer to the same
  // moment.
  const now = Date.now();
  const { selectedSymbol } = desk.list.get();
  const chart = desk.chart.get();
  const broker = desk.broker.get();
  // Signals are filtered by symbol and source before they are cut to 12, so others don't use up
  // places. Runs are cut without a filter and can belong to any symbol. Both cuts keep the front
  // of the list.
  const { signals, runs } = desk.strategies.get();
  const quote = getSelectedQuote(desk);
  const isSelected = ({ symbol }: { symbol: string }) => isSameSymbol(symbol, selectedSymbol ?? '');
  return {
    generatedAt: new Date(now).toISOString(),
    marketSession: describeSession(now),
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
    watchlist: describeQuotes(desk),
    portfolio: describeAccount(desk),
    positions: describePositions(desk),
    orders: {
      selectedSymbol: broker.activeOrders.filter(isSelected).map(describeOrder),
      active: broker.activeOrders.map(describeOrder),
    },
    tradesToday: describeTrades(broker),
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
