/*
 * Shows sectors as tiles coloured by their change over one or five days. The chosen period is the
 * only state: switching it picks another field as each tile's value, and the order, the colour
 * scale and the printed change all follow from that value. The scale is shared by the tiles, so
 * their shades can be compared within one period but not across the two.
 */
import { useState } from 'react';
import type { SectorQuote } from '../../../../shared/market-overview';
import { isFigure } from '../../../foundation/format';
import { Button, classNames, Panel } from '../../../foundation/ui';
import { figureOrNull, formatChange } from '../figures';
import { useMarketTexts } from '../texts/localize';

/**
 * Each entry is the state value and also the key of its button text in strings, so a new period
 * needs a text under the same name.
 */
const periods = ['oneDay', 'fiveDays'] as const;

/** The minimum scale, so that small moves stay pale on a quiet day. */
const MIN_SCALE_PERCENT = 0.5;

/**
 * Opacity grows from 0.06 at no change to 0.32 at the scale itself. With a scale of 2, a change of
 * -1 gives 0.06 + 0.26 / 2 = 0.190 in red. Zero counts as a gain, and null gets a faint neutral
 * white.
 */
function heatColor(value: number | null, scale: number): string {
  if (value === null) return 'rgba(255,255,255,0.03)';
  // At most 0.32, which keeps the small grey text readable.
  const opacity = (0.06 + (0.26 * Math.abs(value)) / scale).toFixed(3);
  return `rgba(${value >= 0 ? '0,217,113' : '255,85,119'},${opacity})`;
}

export function SectorHeatmap({ sectors }: { sectors: SectorQuote[] }) {
  const { strings, label } = useMarketTexts();
  const [period, setPeriod] = useState<(typeof periods)[number]>('oneDay');
  if (sectors.length === 0) return null;

  // Sorts from the best to the worst change, on the new array from map, so the prop keeps its
  // order. Null sorts last through -Number.MAX_VALUE; with -Infinity two nulls would subtract to
  // NaN and break the comparison.
  const tiles = sectors
    .map((sector) => ({
      ...sector,
      value: figureOrNull(period === 'oneDay' ? sector.changePct : sector.change5dPct),
    }))
    .sort((a, b) => (b.value ?? -Number.MAX_VALUE) - (a.value ?? -Number.MAX_VALUE));
  const scale = Math.max(MIN_SCALE_PERCENT, ...tiles.map(({ value }) => Math.abs(value ?? 0)));
  const toggle = periods.map((choice) => (
    <Button
      key={choice}
      size="small"
      tone="quiet"
      aria-pressed={choice === period}
      onClick={() => setPeriod(choice)}
    >
      {strings[choice]}
    </Button>
  ));

  return (
    <Panel
      title={label('Sector Heatmap')}
      note={label('SPDR sectors')}
      actions={toggle}
      className="@container flex-1"
    >
      <ul className="grid grid-cols-2 gap-1.5 @md:grid-cols-3 @xl:grid-cols-4">
        {tiles.map(({ symbol, value, volumeRatio, label: name }) => (
          <li
            key={symbol}
            className="rounded-sm px-3 py-2"
            style={{ background: heatColor(value, scale) }}
          >
            <p className="flex items-baseline justify-between gap-2">
              <span className="truncate font-medium">{label(name)}</span>
              <span className="figure text-xs text-soft">{symbol}</span>
            </p>
            <p className="flex items-baseline justify-between gap-2">
              <span className={classNames('figure font-semibold', value === null && 'text-muted')}>
                {formatChange(value)}
              </span>
              {isFigure(volumeRatio) && (
                <span className="text-xs text-soft">
                  <span className="figure">{volumeRatio.toFixed(2)}x</span> {strings.volumeShort}
                </span>
              )}
            </p>
          </li>
        ))}
      </ul>
    </Panel>
  );
}
