/**
 * Launches an AI analysis of the selected symbol, and carries out the actions that its result
 * offers.
 */
import { wholePosition } from '../../../shared/exit-cover';
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { normalizeSymbol } from '../../../shared/symbols';
import type { StockAnalysisAction, StockAnalysisProgress } from '../../ai-panels';
import { absentFigure } from '../../foundation/format';
import type { Translate } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { formatAnalysisPrice } from '../../foundation/stock-analysis';
import { useStore } from '../../foundation/store';
import type { OrderPrefill } from '../../trading';
import { findPosition, toListedSymbol } from '../broker/position-prices';
import { getSelectedQuote } from '../chart-data/selected-quote';
import type { Desk } from '../desk/desk';
import type { AnalysesState } from '../desk/states';
import { addSymbol } from '../list/list-changes';
import { askCopilot, startStrategyIntro, suggestOrder } from './workspace-actions';

/** As a fraction of the price, which moves a little while the user reads the analysis. */
const MIN_BREAKOUT = 0.001;

/** Shorter than a night, so that nobody takes yesterday's analysis for a new one, and trades at its prices. */
const MAX_AGE_MS = 6 * 3_600_000;

export const reportAnalysis = (
  { analyses }: Desk,
  symbol: string,
  progress: StockAnalysisProgress,
) => analyses.set({ [symbol]: { ...progress, reportedAt: Date.now() } });

/** Starts the analysis at once; its dialog appears when there is something to show. */
export function launchStockAnalysis(desk: Desk, t: Translate): void {
  const { selectedSymbol } = desk.list.get();
  if (!selectedSymbol) return;
  const statusText = t('stockAnalysis.launch.starting');
  reportAnalysis(desk, selectedSymbol, { loading: true, ready: false, statusText, error: null });
}

/** Returns the analyses by symbol, each from its launch until it is closed or too old. */
export function useAnalyses({ analyses }: Desk): AnalysesState {
  const now = useMinuteClock().getTime();
  const entries = Object.entries(useStore(analyses));
  return Object.fromEntries(
    entries.filter(([, analysis]) => analysis && now - analysis.reportedAt < MAX_AGE_MS),
  );
}

export const closeStockAnalysis = ({ analyses }: Desk, symbol: string) =>
  analyses.set({ [symbol]: null });

const writePrice = (price: number | null) =>
  price === null ? absentFigure : formatAnalysisPrice(price);

function alertPrompt({ symbol, tradeIdea }: StockAnalysis, t: Translate): string {
  const { trigger, entry, stop, target } = tradeIdea;
  return t('stockAnalysis.copilot.alertPrompt', {
    symbol,
    trigger: trigger || t('stockAnalysis.copilot.defaultAlertTrigger'),
    entry: writePrice(entry),
    stop: writePrice(stop),
    target: writePrice(target),
  });
}

function explanationPrompt(analysis: StockAnalysis, t: Translate): string {
  const { symbol, bias, headline, momentum } = analysis;
  return t('stockAnalysis.copilot.explainPrompt', {
    symbol,
    bias: t(`stockAnalysis.bias.${bias}`),
    headline,
    momentum: momentum.label.toLowerCase() || t('stockAnalysis.copilot.momentumFallback'),
  });
}

/** Converts the trade idea to an order for the ticket, which takes exits as percentages. */
function toOrderPrefill(desk: Desk, analysis: StockAnalysis, t: Translate): OrderPrefill {
  const { side, entry, stop, target } = analysis.tradeIdea;
  const { lastPrice } = getSelectedQuote(desk);
  const price = entry ?? lastPrice;
  const profitDirection = side === 'short' ? -1 : 1;
  const symbol = toListedSymbol(desk, analysis.symbol);
  const held = wholePosition(findPosition(desk.broker.get(), symbol)?.position ?? 0);
  const percentTo = (level: number | null, direction: number) =>
    level !== null && price ? ((direction * (level - price)) / price) * 100 : null;
  // A limit order beyond the market would fill at once, without waiting for the breakout.
  const isBreakout =
    price !== null &&
    lastPrice !== null &&
    profitDirection * (price - lastPrice) > lastPrice * MIN_BREAKOUT;
  // An order against the position can't have exits, so it only closes.
  const closesFirst = held * profitDirection < 0;
  return {
    symbol,
    quantity: closesFirst ? Math.abs(held) : null,
    side: side === 'short' ? 'sell' : 'buy',
    orderType: isBreakout ? 'stop' : 'limit',
    limitPrice: price,
    stopPrice: price,
    takeProfitPercent: percentTo(target, profitDirection),
    stopLossPercent: percentTo(stop, -profitDirection),
    source: t(closesFirst ? 'stockAnalysis.closesFirst' : 'stockAnalysis.section.tradeIdea'),
  };
}

/** Puts a follow-up question into the copilot's input. */
export function askAnalysisFollowUp(
  desk: Desk,
  prompt: string,
  { symbol }: StockAnalysis,
  t: Translate,
): void {
  askCopilot(desk, t('stockAnalysis.copilot.followUpWithSymbol', { symbol, prompt }));
  closeStockAnalysis(desk, symbol);
}

/** Carries out an action of the analysis. All but adding the symbol to the watchlist close it. */
export function runAnalysisAction(
  desk: Desk,
  action: StockAnalysisAction,
  analysis: StockAnalysis,
  t: Translate,
): void {
  if (action === 'add_to_watchlist') {
    addSymbol(desk.list, normalizeSymbol(analysis.symbol));
    return;
  }
  if (action === 'build_strategy') startStrategyIntro(desk);
  else if (action === 'prepare_trade') suggestOrder(desk, toOrderPrefill(desk, analysis, t));
  else if (action === 'add_alert') askCopilot(desk, alertPrompt(analysis, t));
  else askCopilot(desk, explanationPrompt(analysis, t));
  closeStockAnalysis(desk, analysis.symbol);
}
