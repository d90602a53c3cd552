import { sessionPhase } from '../../../shared/trading-calendar';
import { StockAnalysisModal } from '../../ai-panels';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { toChartAnnotations } from '../chart-data/ai-annotations';
import { useSelectedQuote } from '../chart-data/selected-quote';
import { buildCopilotContext } from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';
import {
  askAnalysisFollowUp,
  closeStockAnalysis,
  reportAnalysis,
  runAnalysisAction,
  useAnalyses,
} from './stock-analysis';

function OpenAnalysis({ symbol }: { symbol: string }) {
  const { t, textDir } = useI18n();
  const desk = useDesk();
  const { lastPrice } = useSelectedQuote(desk);
  const session = useStore(desk.chart, (state) => sessionPhase(state.lastRealtimeUpdate));
  const isSelected = useStore(desk.list, (state) => state.selectedSymbol === symbol);
  const isHomeShown = useStore(desk.connection, (state) => state.isShown);
  return (
    <div dir={textDir}>
      <StockAnalysisModal
        symbol={symbol}
        isInView={isSelected && isHomeShown}
        lastPrice={lastPrice}
        marketSessionHint={session}
        buildContext={() => buildCopilotContext(desk)}
        onClose={() => closeStockAnalysis(desk, symbol)}
        onProgressChange={(progress) => reportAnalysis(desk, symbol, progress)}
        onApplyAnnotations={(analysis) =>
          desk.chart.set({ annotations: toChartAnnotations(analysis) })
        }
        onClearAnnotations={() => desk.chart.set({ annotations: [] })}
        onAction={(action, analysis) => runAnalysisAction(desk, action, analysis, t)}
        onAskFollowUp={(question, analysis) => askAnalysisFollowUp(desk, question, analysis, t)}
      />
    </div>
  );
}

/**
 * The AI analyses. They belong beside the screens, so that they go on whatever the user looks at. Each
 * shows on the home screen, while its symbol is selected.
 */
export function StockAnalysisDialogs() {
  const symbols = Object.keys(useAnalyses(useDesk()));
  return symbols.map((symbol) => <OpenAnalysis key={symbol} symbol={symbol} />);
}
