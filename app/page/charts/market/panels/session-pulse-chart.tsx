/*
 * Plots the day's moves of several symbols on one pair of axes, in percent against the prior
 * close. The series pass through toPulseLines, get a colour, and then set the shared limits for
 * time and value, from which xOf and yOf place every point. The legend repeats the colours with
 * the last change. VIX is read from the raw series and printed as a number beside the title.
 */
import type { IntradayPulse, PulseSeries } from '../../../../shared/market-overview';
import { formatFixed, isFigure } from '../../../foundation/format';
import { changeColor, classNames, Panel } from '../../../foundation/ui';
import { formatChange, formatEtClock, toSvgPoints } from '../figures';
import { toPulseLines, VIX_SYMBOL } from '../model/pulse';
import { useMarketTexts } from '../texts/localize';

/**
 * Used for the line and for its legend dot. Other symbols fall back to 'text-soft' and so can't be
 * told apart by colour.
 */
const lineColors = new Map([
  ['SPY', 'text-gain'],
  ['QQQ', 'text-info'],
]);

/** A rising VIX is shown as negative. */
function VixReadout({ series }: { series: PulseSeries | undefined }) {
  const last = series?.points.at(-1)?.c;
  if (!isFigure(last)) return null;
  // In percent: 16.5 after a close of 15 gives 10. A prior close that is absent or 0 gives null,
  // which leaves the level standing alone instead of dividing by zero.
  const change = series?.prevClose ? 100 * (last / series.prevClose - 1) : null;
  return (
    <span className="figure px-2 text-sm text-soft">
      VIX {formatFixed(last)}{' '}
      {change !== null && <span className={changeColor(-change)}>{formatChange(change)}</span>}
    </span>
  );
}

export function SessionPulseChart({ pulse }: { pulse: IntradayPulse }) {
  const { label, language } = useMarketTexts();
  const lines = toPulseLines(pulse.series).map((line) => ({
    ...line,
    color: lineColors.get(line.symbol) ?? 'text-soft',
  }));
  // Without lines, Math.min and Math.max below would return infinities and the axis times would be
  // meaningless.
  if (lines.length === 0) return null;

  const times = lines.flatMap(({ points }) => points.map(({ time }) => time));
  const values = lines.flatMap(({ points }) => points.map(({ value }) => value));
  const [start, end] = [Math.min(...times), Math.max(...times)];
  // Including 0 keeps the dashed baseline in view even when all the lines are above or below it.
  const [low, high] = [Math.min(0, ...values), Math.max(0, ...values)];
  // Spans x from 8 to 592, where the baseline also begins and ends. The fallback of 1 covers a
  // single moment, which is drawn at the left edge.
  const xOf = (time: number) => 8 + ((time - start) / (end - start || 1)) * 584;
  // Puts low at y = 158 and high at 12. With values from -0.5 to 1, the baseline is at 158 - (0.5
  // / 1.5) * 146, about 109.
  const yOf = (value: number) => 158 - ((value - low) / (high - low || 1)) * 146;

  return (
    <Panel
      title={label('Session Pulse')}
      note={label('vs prior close, 5m bars')}
      actions={<VixReadout series={pulse.series.find(({ symbol }) => symbol === VIX_SYMBOL)} />}
      className="flex-1"
    >
      <svg
        aria-hidden
        viewBox="0 0 600 170"
        preserveAspectRatio="none"
        className="h-44 w-full *:[vector-effect:non-scaling-stroke]"
      >
        <line
          x1={8}
          x2={592}
          y1={yOf(0)}
          y2={yOf(0)}
          strokeDasharray="4 4"
          className="stroke-dim"
        />
        {lines.map(({ symbol, points, color }) => (
          <polyline
            key={symbol}
            points={toSvgPoints(points.map(({ time, value }) => [xOf(time), yOf(value)]))}
            strokeWidth={1.8}
            strokeLinejoin="round"
            className={classNames('fill-none stroke-current', color)}
          />
        ))}
      </svg>
      <div className="mt-2 flex flex-wrap items-center gap-x-4 text-sm">
        {lines.map(({ symbol, color, lastPct }) => (
          <span key={symbol} className="figure flex items-center gap-1.5">
            <span className={classNames('size-2 rounded-full bg-current', color)} />
            {symbol} <span className={changeColor(lastPct)}>{formatChange(lastPct)}</span>
          </span>
        ))}
        <span className="ms-auto text-muted">
          <span className="figure">
            {formatEtClock(start, language)} – {formatEtClock(end, language)} ET
          </span>
        </span>
      </div>
    </Panel>
  );
}
