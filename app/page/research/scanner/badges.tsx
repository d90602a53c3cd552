/*
 * Small visual marks for scanner rows: the signal, the alert level, the ETF tag and the score.
 * They hold no state and turn a value straight into a tone, a label or a width. The score bar sets
 * the text colour on its wrapper, and `PercentBar` takes its fill from there.
 */
import type { ScannerAlertLevel, ScannerSignal } from '../../../shared/scanner';
import { pickByLanguage, useI18n } from '../../foundation/i18n';
import { Badge, classNames, StatusDot, type Tone } from '../../foundation/ui';
import { formatFigure, scoreTextTone } from './figures';

/**
 * Labels are English and Hebrew pairs, in the order `pickByLanguage` takes them.
 */
const signalLooks: Record<ScannerSignal, { tone: Tone; label: [string, string] }> = {
  STRONG_BUY: { tone: 'gain', label: ['Strong Buy', 'קנייה חזקה'] },
  BUY: { tone: 'gain', label: ['Buy', 'קנייה'] },
  NEUTRAL: { tone: 'neutral', label: ['Neutral', 'נייטרלי'] },
  SELL: { tone: 'warn', label: ['Sell', 'מכירה'] },
  STRONG_SELL: { tone: 'loss', label: ['Strong Sell', 'מכירה חזקה'] },
};

export function SignalBadge({ signal }: { signal: ScannerSignal }) {
  const { language } = useI18n();
  // Unknown signals look neutral. `Object.hasOwn` also rejects inherited names such as `toString`,
  // which a plain lookup would find.
  const { tone, label } = signalLooks[Object.hasOwn(signalLooks, signal) ? signal : 'NEUTRAL'];
  return <Badge tone={tone}>{pickByLanguage(language, ...label)}</Badge>;
}

/**
 * Only the two highest levels are `live`; a level that isn't listed looks like the lowest.
 */
export function AlertLevelDot({ level }: { level: ScannerAlertLevel }) {
  if (level === 'CRITICAL') return <StatusDot tone="loss" live />;
  if (level === 'HIGH') return <StatusDot tone="warn" live />;
  return <StatusDot tone={level === 'MEDIUM' ? 'gain' : 'closed'} />;
}

export function EtfTag({ quoteType }: { quoteType: string | null }) {
  return quoteType === 'ETF' && <Badge tone="violet">ETF</Badge>;
}

/** A bar in the current text colour, filled to a percentage. */
export function PercentBar({ percent, className }: { percent: number; className: string }) {
  // A NaN or missing percentage gives an empty bar. The clipped track cuts off anything above 100,
  // so 130 looks full.
  return (
    <span className={classNames('block h-1.5 overflow-clip rounded-full bg-track', className)}>
      <span
        className="block h-full rounded-full bg-current"
        style={{ width: `${percent || 0}%` }}
      />
    </span>
  );
}

export function OpportunityScoreBar({ score }: { score: number }) {
  return (
    <span className={classNames('flex items-center gap-2', scoreTextTone(score))}>
      <PercentBar percent={score} className="w-12" />
      <span className="figure font-semibold">{formatFigure(score)}</span>
    </span>
  );
}
