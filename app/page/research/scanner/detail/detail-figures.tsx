/*
 * Shows the indicators and market figures of one row as tiles and two lists of lines. Each value
 * passes through a formatter, and small helpers choose its colour or join two values. Any
 * indicator may be missing, so the helpers test for that before they compare or combine. Secondary
 * figures such as the ATR percentage appear in brackets and vanish when they're absent.
 */
import type { ReactNode } from 'react';
import type { ScannerRow } from '../../../../shared/scanner';
import {
  absentFigure,
  formatMoney,
  formatSignedPercent,
  isFigure,
  type Figure,
} from '../../../foundation/format';
import { FigureTile, Panel } from '../../../foundation/ui';
import {
  formatCompactNumber,
  formatFigure,
  formatRise,
  rsiColor,
  rsiState,
  volumeRatioColor,
} from '../figures';
import { useScannerStrings } from '../strings';

/**
 * A missing figure gets no colour; without the first check its placeholder would look like a loss.
 */
function riseColor(value: Figure): string {
  if (!isFigure(value)) return '';
  return value > 0 ? 'text-gain' : 'text-loss';
}

/**
 * `percentB` is a fraction here, not a percentage. 0.15 is coloured as a gain and 0.9 as a
 * warning, while 0.2 and 0.8 themselves stay plain.
 */
function bandColor(percentB: Figure): string {
  if (!isFigure(percentB)) return '';
  if (percentB < 0.2) return 'text-gain';
  return percentB > 0.8 ? 'text-warn' : '';
}

/**
 * One present figure is enough to show the pair, with the other side formatted as it is. A single
 * placeholder replaces the pair only when both are missing.
 */
const formatPair = (first: Figure, separator: string, second: Figure) =>
  isFigure(first) || isFigure(second)
    ? `${formatMoney(first)} ${separator} ${formatMoney(second)}`
    : absentFigure;

/**
 * Renders a `dt` and `dd` pair, so it belongs inside a `dl`. The `bdi` keeps a label such as `EMA
 * 9/21` in its own reading order within right-to-left text.
 */
function Line({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex justify-between gap-3 py-0.5">
      <dt className="text-muted">
        <bdi>{label}</bdi>
      </dt>
      <dd className="figure">{children}</dd>
    </div>
  );
}

/** A secondary figure in brackets; empty if it is missing. */
function Aside({ text, color = 'text-muted' }: { text: string; color?: string }) {
  // Compares finished text, so the caller's formatter has to return exactly `absentFigure` for a
  // missing value. Any other placeholder would appear in brackets.
  return text !== absentFigure && <span className={color}> ({text})</span>;
}

export function DetailFigures({ row }: { row: ScannerRow }) {
  const strings = useScannerStrings();
  const { rsi, momentum, vwap, vwapDistance, macd, ema9, ema21, bollinger, atr, atrPercent } =
    row.indicators;
  const { percentB, lower, upper } = bollinger;
  // May be empty, in which case the RSI tile has no line under its value.
  const state = rsiState(rsi);
  // A VWAP of 0 is shown as `N/A`, like a missing one. For %B, the `&&` passes null on to the
  // formatter instead of multiplying it into 0, while a real 0 stays 0 and 0.85 becomes 85.
  return (
    <>
      <div className="grid grid-cols-2 gap-2">
        <FigureTile label="RSI" value={formatFigure(rsi, 1)} color={rsiColor(rsi)}>
          {state && strings[state]}
        </FigureTile>
        <FigureTile
          label={strings.momentum}
          value={formatRise(momentum, 1, '%')}
          color={riseColor(momentum)}
        />
        <FigureTile label="VWAP" value={vwap ? formatMoney(vwap) : 'N/A'}>
          {isFigure(vwapDistance) && formatRise(vwapDistance, 2, '%')}
        </FigureTile>
        <FigureTile
          label="MACD Hist"
          value={formatRise(macd.histogram, 4)}
          color={riseColor(macd.histogram)}
        />
      </div>
      <Panel title={strings.averagesBands}>
        <dl>
          <Line label="EMA 9/21">{formatPair(ema9, '/', ema21)}</Line>
          <Line label="Boll %B">
            <span className={bandColor(percentB)}>
              {formatFigure(percentB && percentB * 100, 0, '%')}
            </span>
          </Line>
          <Line label="BB Range">{formatPair(lower, '—', upper)}</Line>
          <Line label="ATR">
            {formatMoney(atr)}
            <Aside text={formatFigure(atrPercent, 1, '%')} />
          </Line>
        </dl>
      </Panel>
      <Panel title={strings.marketData}>
        <dl>
          <Line label={strings.marketCap}>{row.marketCapFormatted ?? absentFigure}</Line>
          <Line label={strings.volume}>
            {formatCompactNumber(row.volume)}
            <Aside
              text={formatFigure(row.volumeRatio, 1, 'x')}
              color={volumeRatioColor(row.volumeRatio)}
            />
          </Line>
          <Line label={strings.dayRange}>{formatPair(row.dayLow, '—', row.dayHigh)}</Line>
          <Line label={strings.high52}>
            {formatMoney(row.fiftyTwoWeekHigh)}
            <Aside text={formatFigure(row.distanceFromHigh, 1, '%')} />
          </Line>
          <Line label={strings.low52}>
            {formatMoney(row.fiftyTwoWeekLow)}
            <Aside text={formatSignedPercent(row.distanceFromLow, 1)} />
          </Line>
        </dl>
      </Panel>
    </>
  );
}
