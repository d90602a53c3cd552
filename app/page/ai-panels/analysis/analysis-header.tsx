import { MoveHorizontal, RefreshCw, Sparkles, TrendingDown, TrendingUp } from 'lucide-react';
import type { AiProviderId } from '../../../shared/ai-providers';
import { toMilliseconds } from '../../../shared/value-readers';
import { agentDisplayNames } from '../../foundation/agents';
import { formatMoment } from '../../foundation/format';
import { localeForLanguage, useI18n } from '../../foundation/i18n';
import {
  biasTones,
  formatAnalysisPrice,
  translateAnalysisLabel,
} from '../../foundation/stock-analysis';
import { Badge, Button, classNames, toneText } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import type { AnalysisState } from './analysis-runner';

const biasIcons = {
  long: TrendingUp,
  short: TrendingDown,
  neutral: MoveHorizontal,
  wait: MoveHorizontal,
};

interface AnalysisHeaderProps {
  symbol: string;
  lastPrice: number | null;
  marketSessionHint: string | null;
  provider: AiProviderId;
  state: AnalysisState;
  onRefresh: () => void;
}

export function AnalysisHeader(props: AnalysisHeaderProps) {
  const { t, language } = useI18n();
  const { brief, loading, isRateLimited } = props.state;
  const session = brief?.analysis.marketSession || props.marketSessionHint;
  const generatedAt = toMilliseconds(brief?.generatedAt);
  const meta = [
    t('stockAnalysis.meta.brief'),
    agentDisplayNames[props.provider],
    brief && brief.source !== 'live' && t('stockAnalysis.meta.cached'),
    generatedAt !== null && formatMoment(generatedAt, localeForLanguage(language)),
  ].filter(Boolean);
  return (
    <div className="flex items-center gap-3">
      <Sparkles size={18} aria-hidden className="shrink-0 text-violet" />
      <div className="me-auto flex min-w-0 flex-col items-start">
        <div className="flex items-center gap-2">
          <span className="figure text-xl font-semibold">{props.symbol}</span>
          {props.lastPrice !== null && (
            <Badge>
              <span className="figure">${formatAnalysisPrice(props.lastPrice)}</span>
            </Badge>
          )}
          {session && <Badge tone="info">{translateAnalysisLabel(session, 'session', t)}</Badge>}
        </div>
        <p className="text-sm text-muted">
          {meta.map((part, index) => (
            <span key={index}>
              {index > 0 && ' · '}
              <bdi>{part}</bdi>
            </span>
          ))}
        </p>
      </div>
      {!isRateLimited && (
        <Button
          icon={<RefreshCw size={14} />}
          busy={loading}
          title={t('stockAnalysis.refresh.title')}
          onClick={props.onRefresh}
        >
          {t(loading ? 'stockAnalysis.refresh.analyzing' : 'stockAnalysis.refresh.refresh')}
        </Button>
      )}
    </div>
  );
}

/** The bias with the headline; while the agent works, what it has written or is doing. */
export function BiasStrip({
  state: { brief, streamedText, status, error },
}: {
  state: AnalysisState;
}) {
  const { t } = useI18n();
  if (error) return null;
  const bias = brief?.analysis.bias;
  const Icon = biasIcons[bias ?? 'neutral'];
  const headline = brief?.analysis.headline || streamedText.trim();
  return (
    <div className="flex shrink-0 items-center gap-3 border-b border-line px-5 py-3">
      <span
        className={classNames(
          'flex h-8 shrink-0 items-center gap-2 rounded-full border border-current/30 bg-current/10 px-3 font-semibold',
          toneText[biasTones[bias ?? 'neutral']],
        )}
      >
        <Icon size={15} aria-hidden />
        {translateAnalysisLabel(bias ?? 'reading', 'bias', t)}
      </span>
      <div className="min-w-0">
        <p className={classNames('text-lg', headline ? 'font-medium' : 'text-muted')}>
          <Prose text={headline || status || t('stockAnalysis.status.synthesizing')} />
        </p>
        {headline && status && (
          <p className="text-sm text-muted">
            <Prose text={status} />
          </p>
        )}
      </div>
    </div>
  );
}
