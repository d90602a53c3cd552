/** The way into an AI analysis of the selected symbol, and from its result into the workspace. */
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { normalizeSymbol } from '../../../shared/symbols';
import type { StockAnalysisAction } from '../../ai-panels';
import { absentFigure } from '../../foundation/format';
import type { Translate } from '../../foundation/i18n';
import { formatAnalysisPrice } from '../../foundation/stock-analysis';
import type { Desk } from '../desk/desk';
import { addSymbol } from '../list/list-changes';
import { askCopilot, openRail, startStrategyIntro } from './workspace-actions';

/** The analysis begins at once, and shows itself when there is something to see. */
export function launchStockAnalysis({ panels }: Desk, t: Translate): void {
  const statusText = t('stockAnalysis.launch.starting');
  panels.set({
    isAnalysisOpen: true,
    analysisProgress: { loading: true, ready: false, statusText, error: null },
  });
}

export function closeStockAnalysis({ panels }: Desk): void {
  panels.set({ isAnalysisOpen: false, analysisProgress: null });
}

const writePrice = (price: number | null) =>
  price === null ? absentFigure : formatAnalysisPrice(price);

function askForAlert({ symbol, tradeIdea }: StockAnalysis, t: Translate): string {
  const { trigger, entry, stop, target } = tradeIdea;
  return t('stockAnalysis.copilot.alertPrompt', {
    symbol,
    trigger: trigger || t('stockAnalysis.copilot.defaultAlertTrigger'),
    entry: writePrice(entry),
    stop: writePrice(stop),
    target: writePrice(target),
  });
}

function askForExplanation(analysis: StockAnalysis, t: Translate): string {
  const { symbol, bias, headline, momentum } = analysis;
  return t('stockAnalysis.copilot.explainPrompt', {
    symbol,
    bias: t(`stockAnalysis.bias.${bias}`),
    headline,
    momentum: momentum.label.toLowerCase() || t('stockAnalysis.copilot.momentumFallback'),
  });
}

/** Puts a follow-up question into the copilot's input. */
export function askAnalysisFollowUp(
  desk: Desk,
  prompt: string,
  { symbol }: StockAnalysis,
  t: Translate,
): void {
  askCopilot(desk, t('stockAnalysis.copilot.followUpWithSymbol', { symbol, prompt }));
  closeStockAnalysis(desk);
}

/** Only a symbol that is put on the list leaves the analysis open. */
export function followStockAnalysis(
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
  else if (action === 'simulate_trade') openRail(desk, 'orders');
  else if (action === 'add_alert') askCopilot(desk, askForAlert(analysis, t));
  else askCopilot(desk, askForExplanation(analysis, t));
  closeStockAnalysis(desk);
}
