/*
 * Shows a symbol's indicator readings next to a short summary written by an agent. The readings
 * arrive ready-made through `view`, while the agent's entry, its progress and its error come from
 * the symbol's snapshot store. A click passes the request to `refreshAiView`, and the view then
 * renders whatever the store holds. Until an entry has text, the summary is a sentence built from
 * the same readings.
 */
import { RefreshCw, Sparkles, Star } from 'lucide-react';
import type { ReactNode } from 'react';
import { absentFigure } from '../../foundation/format';
import { isTextKey, useI18n, type Translate } from '../../foundation/i18n';
import { useMinuteClock } from '../../foundation/layout';
import { useStore } from '../../foundation/store';
import { Button, classNames, Notice, toneText } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import { isFresh, refreshAiView, snapshotStoreOf } from './snapshot-stores';

const toneClasses = {
  positive: toneText.gain,
  negative: toneText.loss,
  neutral: toneText.neutral,
  caution: toneText.caution,
};

/**
 * The label is an English phrase that doubles as the source of a translation key; the tone picks
 * the colour.
 */
type Reading = readonly [label: string, tone: keyof typeof toneClasses];

/** Computed by the host from the chart's bars, without an agent. */
export interface LocalAiView extends Record<'bias' | 'momentum' | 'trend' | 'risk', Reading> {
  /** 0 to 5. */
  biasStars: number;
}

/**
 * Translates a label: "Above VWAP" has the key `aboveVwap`. Unknown labels are returned unchanged.
 */
function translateAiViewLabel([label]: Reading, t: Translate): string {
  // Lowercases everything first, then joins the words in camel case: "Above VWAP" becomes "above
  // vwap", then `aboveVwap`.
  const name = label.toLowerCase().replace(/ (\w)/g, (_, letter: string) => letter.toUpperCase());
  const key = `watchlistSnapshot.aiLabel.${name}` as const;
  // The check is needed because labels are free text, so the key built from one may not exist.
  return isTextKey(key) ? t(key) : label;
}

/**
 * Stands in for the agent's summary. The bias is left out, as only the stars express it.
 */
function describeLocalView(view: LocalAiView | null, t: Translate): string {
  if (!view) return t('watchlistSnapshot.summary.empty');
  return t('watchlistSnapshot.summary.local', {
    trend: translateAiViewLabel(view.trend, t),
    momentum: translateAiViewLabel(view.momentum, t),
    risk: translateAiViewLabel(view.risk, t),
  });
}

function describeAge(entry: { cachedAt: number }, now: number, t: Translate): string {
  // Whole minutes, rounded down: 150 seconds give 2, and anything below 60 seconds gives 0, which
  // reads as "just now".
  const count = Math.floor((now - entry.cachedAt) / 60_000);
  if (count < 1) return t('watchlistSnapshot.cache.justNow');
  // The age alone doesn't decide the wording; `isFresh` does, the same test that controls the
  // force button.
  return t(`watchlistSnapshot.cache.${isFresh(entry, now) ? 'minutesAgo' : 'minutesAgoStale'}`, {
    count,
  });
}

/**
 * The stars are one image to assistive technology, labelled with the translated bias and the
 * count.
 */
function StarRating({ view }: { view: LocalAiView | null }) {
  const { t } = useI18n();
  // Rounded to whole stars, so 3.5 fills four. Without a view the count is 0 and all five stay
  // dim.
  const count = Math.round(view?.biasStars ?? 0);
  return (
    <span
      role="img"
      aria-label={view ? `${translateAiViewLabel(view.bias, t)}, ${count}/5` : absentFigure}
      className={classNames('flex gap-0.5', view && toneClasses[view.bias[1]])}
    >
      {[1, 2, 3, 4, 5].map((star) => (
        <Star key={star} size={14} className={star <= count ? 'fill-current' : 'text-dim'} />
      ))}
    </span>
  );
}

/**
 * A term with its value, so it belongs inside a `dl`.
 */
const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex h-8 items-center justify-between gap-3">
    <dt className="text-muted">{label}</dt>
    <dd className="font-medium">{children}</dd>
  </div>
);

interface AiViewProps {
  symbol: string;
  /**
   * Null leaves the rows without figures, and the summary says that there is nothing yet unless
   * the agent has written one.
   */
  view: LocalAiView | null;
  /**
   * Not called during rendering, only handed to `refreshAiView`, so building the context costs
   * nothing until a click.
   */
  buildContext: () => object | null;
}

/** The indicators computed from the bars, and the agent's one-line summary on demand. */
export function AiView({ symbol, view, buildContext }: AiViewProps) {
  const { t } = useI18n();
  // The store is looked up by symbol, so a change of symbol switches the entry, the progress and
  // the error together.
  const { aiEntry, isAnalyzing, aiError } = useStore(snapshotStoreOf(symbol));
  // A new view is later than the clock's last minute.
  const now = Math.max(useMinuteClock().getTime(), aiEntry?.cachedAt ?? 0);
  // Decides the button's tooltip and whether forcing is offered. A stale entry is still displayed,
  // with its age marked as stale.
  const isEntryFresh = isFresh(aiEntry, now);
  // A summary of only spaces trims to an empty string and gives way to the headline. If that is
  // blank too, the local description is shown.
  const summary =
    aiEntry?.analysis.marketContext.summary.trim() || aiEntry?.analysis.headline.trim();
  const idleLabel = aiEntry ? 'refresh' : 'analyze';
  // The two buttons differ only in `force`. The promise is deliberately not awaited; progress and
  // errors are read from the store.
  const refresh = (force: boolean) => void refreshAiView({ symbol, force, buildContext, t });
  // The force button appears only beside a fresh entry and is disabled during an analysis.
  return (
    <section className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-1.5">
        <Sparkles size={14} aria-hidden className="text-violet" />
        <h3 className="me-auto font-semibold">{t('watchlistSnapshot.aiView')}</h3>
        {aiEntry && <span className="text-xs text-muted">{describeAge(aiEntry, now, t)}</span>}
        <Button
          size="small"
          icon={<RefreshCw size={12} />}
          busy={isAnalyzing}
          title={t(`watchlistSnapshot.${isEntryFresh ? 'showingCachedAnalysis' : 'runAiAnalysis'}`)}
          onClick={() => refresh(false)}
        >
          {t(`watchlistSnapshot.${isAnalyzing ? 'analyzing' : idleLabel}`)}
        </Button>
        {isEntryFresh && (
          <Button
            size="small"
            tone="quiet"
            disabled={isAnalyzing}
            title={t('watchlistSnapshot.forceNewAiAnalysis')}
            onClick={() => refresh(true)}
          >
            {t('watchlistSnapshot.force')}
          </Button>
        )}
      </div>
      <dl className="divide-y divide-line">
        <Row label={t('watchlistSnapshot.bias')}>
          <StarRating view={view} />
        </Row>
        {(['momentum', 'trend', 'risk'] as const).map((name) => (
          <Row key={name} label={t(`watchlistSnapshot.${name}`)}>
            <span className={toneClasses[view?.[name][1] ?? 'neutral']}>
              {view ? translateAiViewLabel(view[name], t) : absentFigure}
            </span>
          </Row>
        ))}
      </dl>
      <div className="flex gap-2 rounded-sm border border-violet/20 bg-violet/8 p-3 text-soft">
        <Sparkles size={14} aria-hidden className="mt-0.5 shrink-0 text-violet" />
        <Prose text={summary || describeLocalView(view, t)} />
      </div>
      <Notice>{aiError}</Notice>
    </section>
  );
}
