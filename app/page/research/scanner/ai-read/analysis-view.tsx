/*
 * Lays out a finished stock analysis: the bias with its confidence, the headline, the reasons, the
 * trade idea and the risk. Everything is derived from the `analysis` prop on each render, with no
 * state or requests here. Sections whose text, list or prices are missing are left out instead of
 * showing an empty heading. The bias table supplies both the wording and the colours, for the
 * analysis as a whole and for the side of the trade idea.
 */
import { TriangleAlert } from 'lucide-react';
import type { StockAnalysis } from '../../../../shared/stock-analysis';
import { formatMoney } from '../../../foundation/format';
import { BidiText, pickByLanguage, useI18n, type Language } from '../../../foundation/i18n';
import { Badge, classNames, FigureTile, toneText, type Tone } from '../../../foundation/ui';
import { PercentBar } from '../badges';
import { formatFigure } from '../figures';
import { useScannerStrings } from '../strings';

/**
 * Applies to the combined list, not to each of its two sources.
 */
const MAX_DRIVERS = 6;

type Bias = StockAnalysis['bias'];

/**
 * Each label is an English and Hebrew pair, in the order `pickByLanguage` takes them. `chip`
 * colours the badge and `bar` the confidence bar, so the two can differ for one bias.
 */
const aiBiasStyles: Record<Bias, { label: [string, string]; chip: Tone; bar: Tone }> = {
  long: { label: ['Long', 'לונג'], chip: 'gain', bar: 'gain' },
  short: { label: ['Short', 'שורט'], chip: 'loss', bar: 'loss' },
  neutral: { label: ['Neutral', 'נייטרלי'], chip: 'neutral', bar: 'closed' },
  wait: { label: ['Wait', 'להמתין'], chip: 'gain', bar: 'info' },
};

/**
 * A bias outside the table falls back to neutral, so an unexpected value can't break the render.
 */
const styleOf = (bias: Bias) => aiBiasStyles[bias] ?? aiBiasStyles.neutral;

const localizeBias = (bias: Bias, language: Language) =>
  pickByLanguage(language, ...styleOf(bias).label);

/** The context's factors and the momentum's evidence, without duplicates. */
function listDrivers({ marketContext, momentum }: StockAnalysis): string[] {
  // Trimmed first, so that outer spaces can't hide a duplicate and a blank text becomes empty.
  // Context factors come first and therefore win a place before the evidence.
  const texts = [...marketContext.factors, ...momentum.evidence].map((text) => text.trim());
  // Lower case is only for comparing; the list keeps the original spelling.
  const keys = texts.map((text) => text.toLowerCase());
  // Keeps a text only at its first position: of `Strong volume` and `strong volume`, the first
  // stays. Filtering before the cut means that blanks and repeats don't use up the six places. The
  // list below also uses each text as its React key, which needs them to be unique.
  return texts
    .filter((text, index) => text && keys.indexOf(text.toLowerCase()) === index)
    .slice(0, MAX_DRIVERS);
}

/**
 * Shows the prices, the ratio and the trigger of one idea, or nothing when there are no prices.
 */
function TradeIdea({ idea }: { idea: StockAnalysis['tradeIdea'] }) {
  const { language } = useI18n();
  const strings = useScannerStrings();
  const { side, entry, stop, target, rr, trigger, timeFrame } = idea;
  // The chain stops at the first price that is present, so the idea is hidden only if all three
  // are null. With a null entry and stop but a target of 12, it's still shown. A price of 0 counts
  // as present.
  if ((entry ?? stop ?? target) === null) return null;
  return (
    <div>
      <h3 className="text-sm text-muted">
        <span className={classNames('font-medium', side === 'short' ? 'text-loss' : 'text-gain')}>
          {localizeBias(side, language)} {strings.idea}
        </span>{' '}
        · {timeFrame}
      </h3>
      <div className="mt-1.5 grid grid-cols-4 gap-2">
        <FigureTile label={strings.entry} value={formatMoney(entry)} color="text-warn" />
        <FigureTile label={strings.stop} value={formatMoney(stop)} color="text-loss" />
        <FigureTile label={strings.target} value={formatMoney(target)} color="text-gain" />
        <FigureTile label={strings.rr} value={formatFigure(rr, 1)} />
      </div>
      {trigger && (
        <p className="mt-2 text-soft">
          <span className="text-muted">{strings.trigger}:</span> {trigger}
        </p>
      )}
    </div>
  );
}

export function AnalysisView({ analysis }: { analysis: StockAnalysis }) {
  const { language, t } = useI18n();
  const strings = useScannerStrings();
  const { bias, confidence, confidenceLabel, headline, marketContext, risk } = analysis;
  // Looked up through `styleOf`, so the tones and the label fall back together.
  const { chip, bar } = styleOf(bias);
  const drivers = listDrivers(analysis);
  return (
    <BidiText className="space-y-4">
      <div className="flex items-center gap-3">
        <Badge tone={chip}>{localizeBias(bias, language)}</Badge>
        <PercentBar percent={confidence} className={classNames('flex-1', toneText[bar])} />
        <span className="text-sm whitespace-nowrap text-soft">
          {formatFigure(confidence, 0, '%')} ·{' '}
          {t(`stockAnalysis.confidenceLabel.${confidenceLabel}`)}
        </span>
      </div>
      <p className="text-lg font-semibold">{headline}</p>
      {marketContext.summary && (
        <div>
          <h3 className="text-sm text-muted">{strings.whyMoving}</h3>
          <p className="text-soft">{marketContext.summary}</p>
        </div>
      )}
      {drivers.length > 0 && (
        <div>
          <h3 className="text-sm text-muted">{strings.drivers}</h3>
          <ul className="list-disc ps-4 text-soft marker:text-dim">
            {drivers.map((driver) => (
              <li key={driver}>{driver}</li>
            ))}
          </ul>
        </div>
      )}
      <TradeIdea idea={analysis.tradeIdea} />
      {risk.summary && (
        <div className="rounded-sm border border-warn/25 bg-warn/8 px-3 py-2">
          <h3 className="flex items-center gap-1.5 text-sm font-medium text-warn">
            <TriangleAlert size={13} aria-hidden />
            {strings.risk} · {risk.label}
          </h3>
          <p className="text-soft">{risk.summary}</p>
        </div>
      )}
    </BidiText>
  );
}
