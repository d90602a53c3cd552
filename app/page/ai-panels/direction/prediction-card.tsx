/*
 * Renders one AI direction prediction as a card with its verdict, horizon, agent, summary,
 * probabilities, prices and evidence. DirectionPredictionCard looks the verdict up in a table that
 * gives both a text name and a tone, so the heading, the badge and the evidence bullets share one
 * tone. When the prediction carries a resolution, pending or resolved, ResolutionRow adds its
 * state and expiry. Both components hold no state of their own and derive what they show from the
 * props and the interface language.
 */
import type {
  DirectionPredictionReply,
  DirectionVerdict,
} from '../../../shared/direction-predictions';
import { formatEtTimestamp } from '../../../shared/market-time';
import { agentDisplayNames, AgentLogo } from '../../foundation/agents';
import { isFigure, type Figure } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Badge, classNames, FigureTile, toneText } from '../../foundation/ui';
import { BulletList } from '../parts/bullet-list';
import { Prose } from '../parts/prose';

/**
 * The status decides which fields exist: the match, the actual verdict and the price can be read
 * only after a check for 'resolved', while the expiry is there in both states.
 */
type Resolution = { expiresAtEt: string | null } & (
  | { status: 'pending' }
  | {
      status: 'resolved';
      matched: boolean;
      actualVerdict: DirectionVerdict;
      /**
       * May be null even after the prediction is resolved, so it has to go through
       * formatDirectionPrice.
       */
      priceAtResolution: number | null;
    }
);

/** A prediction and its outcome. */
export interface TrackedPrediction extends DirectionPredictionReply {
  /**
   * When this is absent, the card leaves out the resolution row.
   */
  realtimeResolution?: Resolution;
}

/**
 * Keyed by the verdict value. The name completes the translation keys and, for the three outcomes
 * below, also indexes `probabilities`, so renaming one affects both. `as const` keeps the names
 * literal, which that indexing relies on.
 */
const verdicts = {
  up_first: { name: 'upFirst', tone: 'gain' },
  down_first: { name: 'downFirst', tone: 'loss' },
  no_edge: { name: 'noEdge', tone: 'neutral' },
  insufficient_data: { name: 'insufficientData', tone: 'warn' },
} as const;

/**
 * The verdicts that get a probability tile, in display order. insufficient_data can be the verdict
 * of a card but has no tile.
 */
const outcomes = [verdicts.up_first, verdicts.down_first, verdicts.no_edge];

/**
 * Prices below 100 get four decimals, because two would hide small moves: 99.5 gives $99.5000,
 * while 100 gives $100.00. A value that isn't a figure gives '--'.
 */
const formatDirectionPrice = (price: Figure) =>
  isFigure(price) ? `$${price.toFixed(price >= 100 ? 2 : 4)}` : '--';

function ResolutionRow({ resolution }: { resolution: Resolution }) {
  const { t } = useI18n();
  // Narrows the union once, so that the markup can test `resolved` before it reads the fields that
  // a pending resolution lacks.
  const resolved = resolution.status === 'resolved' ? resolution : null;
  // This is also 'missed' while the resolution is pending; the next line replaces it in that case,
  // so use `status` and not `outcome` for display.
  const outcome = resolved?.matched ? 'matched' : 'missed';
  const status = resolved ? outcome : 'pending';
  const tone = ({ matched: 'gain', missed: 'loss', pending: 'warn' } as const)[status];
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-1 rounded-sm border border-line px-3 py-2 text-sm text-soft">
      <span className="flex items-center gap-2 text-muted">
        {t('aiDirection.resolve')}
        <Badge tone={tone}>{t(`aiDirection.${status}`)}</Badge>
      </span>
      <span>
        {t('aiDirection.actual')}:{' '}
        {resolved
          ? t(`aiDirection.resolution.${verdicts[resolved.actualVerdict].name}`)
          : t('aiDirection.waiting')}
      </span>
      <span>
        {t('aiDirection.expires')}:{' '}
        <span className="figure">{resolution.expiresAtEt ?? '-- ET'}</span>
      </span>
      {resolved && (
        <span>
          {t('aiDirection.price')}:{' '}
          <span className="figure">{formatDirectionPrice(resolved.priceAtResolution)}</span>
        </span>
      )}
    </div>
  );
}

export function DirectionPredictionCard({ prediction }: { prediction: TrackedPrediction }) {
  const { t } = useI18n();
  const { provider, model, targetPercent: percent, realtimeResolution, evidenceLines } = prediction;
  const verdict = verdicts[prediction.verdict];
  const generatedAt = formatEtTimestamp(prediction.generatedAt);
  // The label doubles as the React key of its tile, so the four labels must differ in every
  // language. `as const` makes each row a label and value pair.
  const values = [
    [t('aiDirection.referencePrice'), formatDirectionPrice(prediction.referencePrice)],
    [t('aiDirection.upTarget', { percent }), formatDirectionPrice(prediction.upTargetPrice)],
    [t('aiDirection.downTarget', { percent }), formatDirectionPrice(prediction.downTargetPrice)],
    [t('aiDirection.selectedSymbol'), prediction.symbol],
  ] as const;
  return (
    <article className="@container flex flex-col gap-2 rounded-md border border-line bg-raised/50 p-3">
      <div className="flex items-start justify-between gap-2">
        <div className="flex flex-col items-start">
          <span className="text-xs text-muted">{t('aiDirection.verdict')}</span>
          <div className="flex flex-wrap items-center gap-x-2">
            <h3 className={classNames('text-xl font-semibold', toneText[verdict.tone])}>
              {t(`aiDirection.verdict.${verdict.name}`)}
            </h3>
            <Badge tone={verdict.tone}>
              {t('aiDirection.horizonBadge', { minutes: prediction.horizonMinutes })}
            </Badge>
          </div>
        </div>
        <div className="figure flex flex-col items-end text-xs text-muted">
          <span className="flex items-center gap-1.5 text-sm font-medium text-ink">
            <AgentLogo agent={provider} size={14} />
            {agentDisplayNames[provider]}
          </span>
          {model && <span>{model}</span>}
          {generatedAt && <span>{generatedAt}</span>}
        </div>
      </div>
      <p className="text-soft">
        <Prose text={prediction.summaryText} />
      </p>
      <div className="grid grid-cols-3 gap-2">
        {outcomes.map(({ name, tone }) => (
          <FigureTile
            key={name}
            label={t(`aiDirection.probability.${name}`)}
            value={`${prediction.probabilities[name]}%`}
            color={toneText[tone]}
          />
        ))}
      </div>
      {realtimeResolution && <ResolutionRow resolution={realtimeResolution} />}
      <div className="grid grid-cols-2 gap-2 @lg:grid-cols-4">
        {values.map(([label, value]) => (
          <FigureTile key={label} label={label} value={value} />
        ))}
      </div>
      {evidenceLines.length > 0 && <h4 className="text-sm font-medium">{t('aiDirection.why')}</h4>}
      <BulletList lines={evidenceLines} tone={verdict.tone} />
    </article>
  );
}
