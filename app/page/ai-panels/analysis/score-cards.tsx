import type { StockAnalysis, StockAnalysisScore } from '../../../shared/stock-analysis';
import { useI18n } from '../../foundation/i18n';
import { biasTones, translateAnalysisLabel } from '../../foundation/stock-analysis';
import { Badge, classNames, toneText, type Tone } from '../../foundation/ui';
import { BulletList } from '../parts/bullet-list';
import { Prose } from '../parts/prose';
import { AnalysisCard } from './analysis-card';

/** The momentum bar starts in the middle, the risk bar on the left. */
const scales = {
  momentum: {
    tone: 'gain',
    min: -100,
    ends: ['bearish', 'bullish'],
    toneOf: (score: number): Tone => (score < 0 ? 'loss' : 'gain'),
  },
  risk: {
    tone: 'loss',
    min: 0,
    ends: ['low', 'high'],
    toneOf: (score: number): Tone => (score >= 66 ? 'loss' : score >= 33 ? 'caution' : 'gain'),
  },
} as const;

interface ScoreCardProps {
  section: keyof typeof scales;
  reading: StockAnalysisScore;
}

export function ScoreCard({
  section,
  reading: { score, label, summary, evidence },
}: ScoreCardProps) {
  const { t } = useI18n();
  const { tone, min, ends, toneOf } = scales[section];
  const percentAt = (value: number) => ((value - min) / (100 - min)) * 100;
  const fill = {
    left: `${percentAt(Math.min(0, score))}%`,
    right: `${100 - percentAt(Math.max(0, score))}%`,
  };
  return (
    <AnalysisCard
      section={section}
      tone={tone}
      aside={
        label && (
          <Badge tone={toneOf(score)}>
            <Prose text={label} />
          </Badge>
        )
      }
    >
      {summary && (
        <p>
          <Prose text={summary} />
        </p>
      )}
      <BulletList lines={evidence} tone={tone} />
      <div dir="ltr" className="mt-auto flex flex-col gap-1.5 pt-2">
        <div className="grid grid-cols-3 text-xs text-muted">
          <span>{t(`stockAnalysis.scale.${ends[0]}`)}</span>
          <span className="figure text-center font-semibold text-ink">{Math.round(score)}</span>
          <span className="text-right">{t(`stockAnalysis.scale.${ends[1]}`)}</span>
        </div>
        <div className="relative h-1.5 overflow-clip rounded-full bg-track">
          <div
            style={fill}
            className={classNames('absolute inset-y-0 bg-current', toneText[toneOf(score)])}
          />
          {min < 0 && <div className="absolute inset-y-0 left-1/2 w-px bg-muted" />}
        </div>
      </div>
    </AnalysisCard>
  );
}

function ConfidenceRing({ value, label, tone }: { value: number; label: string; tone: Tone }) {
  const circle = { cx: 50, cy: 50, r: 36, fill: 'none', strokeWidth: 8 };
  return (
    <div className="relative grid size-28 shrink-0 place-content-center text-center">
      <svg viewBox="0 0 100 100" aria-hidden className="absolute inset-0 -rotate-90">
        <circle {...circle} className="stroke-track" />
        <circle
          {...circle}
          pathLength={100}
          strokeDasharray={`${value} 100`}
          strokeLinecap="round"
          className={classNames('stroke-current transition-all duration-600', toneText[tone])}
        />
      </svg>
      <span className="figure text-xl font-semibold">{Math.round(value)}</span>
      <span className="text-xs text-muted">{label}</span>
    </div>
  );
}

export function ConfidenceCard({ analysis }: { analysis: StockAnalysis }) {
  const { t } = useI18n();
  const { bias, confidence, confidenceLabel, tradeIdea } = analysis;
  const tone = biasTones[bias];
  return (
    <AnalysisCard section="confidence" tone={tone}>
      <div className="my-auto flex items-center gap-4">
        <ConfidenceRing
          value={confidence}
          label={translateAnalysisLabel(confidenceLabel, 'confidenceLabel', t)}
          tone={tone}
        />
        <div>
          <p className="text-xs text-muted">{t('stockAnalysis.confidence.bias')}</p>
          <p className={classNames('text-xl font-semibold', toneText[tone])}>
            {translateAnalysisLabel(bias, 'bias', t)}
          </p>
          <p className="text-sm text-soft">
            {tradeIdea.side === 'wait'
              ? t('stockAnalysis.confidence.waitText')
              : t('stockAnalysis.confidence.setup', {
                  timeFrame: translateAnalysisLabel(tradeIdea.timeFrame, 'timeframe', t),
                })}
          </p>
        </div>
      </div>
    </AnalysisCard>
  );
}
