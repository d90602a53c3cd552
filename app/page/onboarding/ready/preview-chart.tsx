import { Crosshair, Minus, Pencil, Plus, Slash } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { onboardingPreviewData } from './preview-data';

const { timeframes, candles, priceLabels, timeLabels } = onboardingPreviewData;

const grid = [
  ...[0, 1, 2, 3, 4].map((row) => `M0 ${42 + 44 * row}H640`),
  ...[0, 1, 2, 3, 4, 5].map((column) => `M${70 + 94 * column} 0V240`),
].join('');

/** The labels are HTML over the SVG, so that they aren't distorted when it is stretched. */
const placeAt = (x: number, y: number) => ({ left: `${x / 6.4}%`, top: `${y / 2.7}%` });

export function PreviewChart() {
  const { t } = useI18n();
  return (
    <div className="flex min-w-0 flex-1 flex-col text-xs text-muted">
      <div className="flex h-9 shrink-0 items-center gap-0.5 border-b border-line px-2">
        {timeframes.map((timeframe) => (
          <span
            key={timeframe}
            className={classNames(
              'rounded-xs px-1.5 py-0.5',
              timeframe === '1m' && 'bg-accent/14 text-accent',
            )}
          >
            {timeframe}
          </span>
        ))}
        <span className="ms-auto me-1.5 rounded-xs border border-line-strong px-2 py-0.5 text-soft">
          {t('onboarding.ready.preview.compare')}
        </span>
        <Plus size={14} />
      </div>
      <div aria-hidden className="relative flex-1">
        <svg viewBox="0 0 640 270" preserveAspectRatio="none" className="absolute size-full">
          <path d={grid} className="stroke-line" vectorEffect="non-scaling-stroke" />
          <path d="M0 86H610" strokeDasharray="3 4" className="stroke-loss/60" />
          {candles.map(({ x, wickTop, wickBottom, bodyTop, bodyHeight, isUp }) => (
            <g key={x} className={isUp ? 'text-gain' : 'text-loss'}>
              <path d={`M${x} ${wickTop}V${wickBottom}`} stroke="currentColor" />
              <rect x={x - 2.2} y={bodyTop} width={4.4} height={bodyHeight} fill="currentColor" />
            </g>
          ))}
        </svg>
        {priceLabels.map(({ text, y }) => (
          <span
            key={text}
            style={{ top: `${y / 2.7}%` }}
            className="absolute right-1.5 -translate-y-full"
          >
            {text}
          </span>
        ))}
        {timeLabels.map((text, index) => (
          <span
            key={text}
            style={placeAt(74 + 110 * index, 264)}
            className="absolute -translate-y-full"
          >
            {text}
          </span>
        ))}
        <span
          style={placeAt(8, 240)}
          className="absolute -translate-y-full text-2xl font-bold text-dim"
        >
          N
        </span>
        <span
          style={{ top: `${86 / 2.7}%` }}
          className="absolute right-0.5 -translate-y-full rounded-xs bg-loss px-1 font-semibold text-on-loss"
        >
          210.71
        </span>
        <span className="absolute top-2 left-2 flex gap-2.5 rounded-xs border border-line bg-raised p-1.5">
          <Crosshair size={12} />
          <Slash size={12} />
          <Minus size={12} />
          <Pencil size={12} />
        </span>
      </div>
    </div>
  );
}
