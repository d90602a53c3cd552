import { sessionPhase } from '../../../shared/trading-calendar';
import { StockAnalysisModal } from '../../ai-panels';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { toChartAnnotations } from '../chart-data/ai-annotations';
import { useSelectedQuote } from '../chart-data/selected-quote';
import { buildCopilotContext } from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';
import { askAnalysisFollowUp, closeStockAnalysis, runAnalysisAction } from './stock-analysis';

function OpenAnalysis({ symbol }: { symbol: string }) {
  const { t } = useI18n();
  const desk = useDesk();
  const { lastPrice } = useSelectedQuote(desk);
  const session = useStore(desk.chart, (state) => sessionPhase(state.lastRealtimeUpdate));
  return (
    <StockAnalysisModal
      symbol={symbol}
      lastPrice={lastPrice}
      marketSessionHint={session}
      buildContext={() => buildCopilotContext(desk)}
      onClose={() => closeStockAnalysis(desk)}
      onProgressChange={(analysisProgress) => desk.panels.set({ analysisProgress })}
      onApplyAnnotations={(analysis) =>
        desk.chart.set({ annotations: toChartAnnotations(analysis) })
      }
      onClearAnnotations={() => desk.chart.set({ annotations: [] })}
      onAction={(action, analysis) => runAnalysisAction(desk, action, analysis, t)}
      onAskFollowUp={(question, analysis) => askAnalysisFollowUp(desk, question, analysis, t)}
    />
  );
}

/** The AI analysis of the selected symbol, from its launch until it is closed. */
export function StockAnalysisDialog() {
  const { list, panels } = useDesk();
  const isOpen = useStore(panels, (state) => state.isAnalysisOpen);
  const symbol = useStore(list, (state) => state.selectedSymbol);
  return isOpen && symbol && <OpenAnalysis symbol={symbol} />;
}
