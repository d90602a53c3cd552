import { useEffect, useEffectEvent, useState } from 'react';
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { resolveCopilotProviderPreference } from '../../foundation/agents';
import { useI18n, WrittenText } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Dialog, Notice } from '../../foundation/ui';
import { SkeletonCards } from './analysis-card';
import { AnalysisHeader, BiasStrip } from './analysis-header';
import { createAnalysisRunner } from './analysis-runner';
import { FollowUpsCard, MarketContextCard } from './context-cards';
import type { AnalysisContext } from './context-signature';
import { KeyLevelsCard, TradeIdeaCard } from './level-cards';
import { NextActions, type StockAnalysisAction } from './next-actions';
import { ConfidenceCard, ScoreCard } from './score-cards';

export interface StockAnalysisProgress {
  loading: boolean;
  /** A brief is shown. */
  ready: boolean;
  statusText: string | null;
  error: string | null;
}

interface StockAnalysisModalProps {
  symbol: string;
  /** False hides the dialog, while the analysis goes on. */
  isInView: boolean;
  lastPrice: number | null;
  marketSessionHint: string | null;
  /** Called at the start of each run. Returns null while there is no context yet. */
  buildContext: () => AnalysisContext | null;
  onClose: () => void;
  onProgressChange: (progress: StockAnalysisProgress) => void;
  onApplyAnnotations: (analysis: StockAnalysis) => void;
  onClearAnnotations: () => void;
  onAction: (action: StockAnalysisAction, analysis: StockAnalysis) => void;
  onAskFollowUp: (question: string, analysis: StockAnalysis) => void;
}

/** Runs once for each symbol, agent and language, and reports its progress. */
function useStockAnalysis(props: StockAnalysisModalProps) {
  const { symbol, isInView, marketSessionHint } = props;
  const { t, language } = useI18n();
  const [runner] = useState(createAnalysisRunner);
  const state = useStore(runner.store);
  const provider = resolveCopilotProviderPreference();

  function run(force: boolean): void {
    const context = props.buildContext();
    void runner.run({ symbol, provider, language, context, marketSessionHint, force, t });
  }
  const start = useEffectEvent(() => run(false));
  useEffect(() => {
    // Elsewhere the workspace has no chart to analyze.
    if (isInView) start();
  }, [isInView, symbol, provider, language]);
  useEffect(() => runner.cancel, [runner]);

  const report = useEffectEvent(() => {
    const { loading, brief, status, error } = runner.store.get();
    const statusText = status ?? (loading ? t('stockAnalysis.status.analyzingContext') : null);
    props.onProgressChange({ loading, ready: brief !== null, statusText, error });
  });
  useEffect(() => report(), [state.loading, state.brief, state.status, state.error]);

  return { state, provider, refresh: () => run(true) };
}

/**
 * The AI trading brief of one stock. The analysis runs while the component is mounted, but the
 * dialog stays hidden until the first brief, error or retry; until then the host shows the
 * progress.
 */
export function StockAnalysisModal(props: StockAnalysisModalProps) {
  const { symbol, lastPrice, marketSessionHint } = props;
  const { t } = useI18n();
  const { state, provider, refresh } = useStockAnalysis(props);
  if (!state.hasSettled || !props.isInView) return null;

  const analysis = state.brief?.analysis;
  return (
    <Dialog
      title={t('stockAnalysis.dialog.ariaWithSymbol', { symbol })}
      closeLabel={t('stockAnalysis.close')}
      onClose={props.onClose}
      width="wide"
      heading={
        <AnalysisHeader
          symbol={symbol}
          lastPrice={lastPrice}
          marketSessionHint={marketSessionHint}
          provider={provider}
          state={state}
          onRefresh={refresh}
        />
      }
      banner={<BiasStrip state={state} />}
      footer={
        analysis && (
          <NextActions
            hasTrade={analysis.tradeIdea.side !== 'wait'}
            onAction={(action) => props.onAction(action, analysis)}
          />
        )
      }
    >
      <div className="flex flex-col gap-3">
        {state.error && (
          <Notice>
            <WrittenText>{state.error}</WrittenText>
            {!state.isRateLimited && (
              <button type="button" onClick={refresh} className="mx-3 font-medium underline">
                {t('stockAnalysis.retry')}
              </button>
            )}
          </Notice>
        )}
        {state.brief?.source === 'expired-cache' && (
          <Notice tone="warn">{t('stockAnalysis.cache.staleFallback')}</Notice>
        )}
        <div className="grid gap-3 md:grid-cols-2 lg:grid-cols-3">
          {analysis ? (
            <>
              <ScoreCard section="momentum" reading={analysis.momentum} />
              <ScoreCard section="risk" reading={analysis.risk} />
              <ConfidenceCard analysis={analysis} />
              <KeyLevelsCard
                levels={analysis.keyLevels}
                lastPrice={lastPrice}
                onPlot={() => props.onApplyAnnotations(analysis)}
                onClear={props.onClearAnnotations}
              />
              <TradeIdeaCard analysis={analysis} />
              <MarketContextCard {...analysis.marketContext} />
              <FollowUpsCard
                questions={analysis.followUpQuestions}
                onAsk={(question) => props.onAskFollowUp(question, analysis)}
              />
            </>
          ) : (
            <SkeletonCards loading={state.loading} />
          )}
        </div>
      </div>
    </Dialog>
  );
}
