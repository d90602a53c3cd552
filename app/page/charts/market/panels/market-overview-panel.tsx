/*
 * Renders the breadth panel, which shows how many stocks advance and decline. MarketOverviewPanel
 * picks between the figures and an empty state by whether the two counts add up to more than zero.
 * With figures, the share of advancers goes to BreadthGauge, and the optional trend feeds two
 * things: a comparison with the previous close and the line of BreadthTrendChart. The chart can
 * still withhold itself when its samples cover too short a time.
 */
import type { BreadthTrend, MarketBreadth } from '../../../../shared/market-overview';
import { formatCalendarDate } from '../../../foundation/format';
import { localeForLanguage, WrittenText } from '../../../foundation/i18n';
import { changeColor, classNames, EmptyState, Panel } from '../../../foundation/ui';
import { formatEtStamp, toSvgPoints } from '../figures';
import { localizeBreadthSource, useMarketTexts } from '../texts/localize';

/** The minimum range of the chart, so that a change of one point doesn't fill it. */
const MIN_TREND_SPAN = 6;

/**
 * A half circle of radius 61 from x = 9 to x = 131. With the stroke of 10 it reaches up to y = 4
 * and its round caps reach down to 75, so it stays inside the 140 by 78 view box. The track and
 * the coloured arc share it, which keeps one exactly on top of the other.
 */
const gaugeArc = 'M 9 70 A 61 61 0 0 1 131 70';

/**
 * Setting pathLength to 100 lets pct serve as the dash length, so 62 colours 62% of the arc from
 * the left. The gap of 200 is longer than the arc, so no second dash appears. At 0 the coloured
 * path is left out, because a dash of zero length with round caps would still paint a dot.
 */
function BreadthGauge({ pct }: { pct: number }) {
  const { strings } = useMarketTexts();
  return (
    <div className="relative mx-auto w-40">
      <svg aria-hidden viewBox="0 0 140 78" fill="none" strokeWidth={10} strokeLinecap="round">
        <path d={gaugeArc} className="stroke-track" />
        {pct > 0 && (
          <path
            d={gaugeArc}
            pathLength={100}
            strokeDasharray={`${pct} 200`}
            className="stroke-gain"
          />
        )}
      </svg>
      <p className="absolute inset-x-0 bottom-0 flex flex-col items-center">
        <span className="figure text-2xl font-semibold">{pct}%</span>
        <span className="text-xs text-muted">{strings.advancing}</span>
      </p>
    </div>
  );
}

/**
 * Draws the samples by their position in the list, not by their time, so uneven gaps between
 * samples aren't visible. The line takes its colour from the last sample minus the first.
 */
function BreadthTrendChart({ trend: { samples } }: { trend: BreadthTrend }) {
  const { strings, language } = useMarketTexts();
  // An empty list gives undefined for both. A lone sample is both first and last, 0 ms apart, so
  // the check below ends here and the division by length - 1 further down isn't reached.
  const [first, last] = [samples[0], samples.at(-1)];
  // The page takes several samples a minute.
  if (!first || !last || Date.parse(last.t) - Date.parse(first.t) < 60_000) return null;
  const values = samples.map(({ advancingPct }) => advancingPct);
  const [min, max] = [Math.min(...values), Math.max(...values)];
  // Widens a narrow range around its middle. Values from 48 to 50 get a span of 6 and a base of
  // (50 + 48 - 6) / 2 = 46, so the scale runs from 46 to 52 and the line stays near the centre.
  const span = Math.max(max - min, MIN_TREND_SPAN);
  const base = (max + min - span) / 2;
  // Maps x to 3–257 and y to 41–3, which leaves a margin of 3 for the stroke in the 260 by 44 box.
  // SVG's y grows downwards, hence the subtraction: with a base of 46 and a span of 6, the value
  // 49 lands at 41 - 19 = 22.
  const points = toSvgPoints(
    values.map((value, index) => [
      3 + (index / (values.length - 1)) * 254,
      41 - ((value - base) / span) * 38,
    ]),
  );
  return (
    <div dir="ltr" className="mt-3">
      <svg
        aria-hidden
        viewBox="0 0 260 44"
        className={changeColor(last.advancingPct - first.advancingPct)}
      >
        <polyline
          points={points}
          strokeWidth={1.8}
          strokeLinejoin="round"
          className="fill-none stroke-current"
        />
      </svg>
      <p className="mt-1 flex justify-between text-xs text-muted">
        <span className="figure">{formatEtStamp(first.t, language)}</span>
        <span className="lang-text">{strings.advancingToday}</span>
        <span className="figure">{formatEtStamp(last.t, language)}</span>
      </p>
    </div>
  );
}

/**
 * The const assertion keeps the literal types. Without it the fields would widen to plain strings,
 * which date format options don't accept.
 */
const shortDate = { weekday: 'short', month: 'short', day: 'numeric' } as const;

interface MarketOverviewPanelProps {
  breadth: MarketBreadth;
  /**
   * Null hides both the comparison and the chart. A trend without a previous close hides just the
   * comparison.
   */
  trend: BreadthTrend | null;
}

export function MarketOverviewPanel({ breadth, trend }: MarketOverviewPanelProps) {
  const { strings, language } = useMarketTexts();
  const previous = trend?.previous;
  // In percentage points, rounded: 61 now against 54.6 before gives 6. The 0 without a previous
  // close isn't shown, since the paragraph needs previous too. A change that rounds to 0 is passed
  // to changeColor as null.
  const change = previous ? Math.round(breadth.advancingPct - previous.advancingPct) : 0;
  const counts = [
    { glyph: '▲', count: breadth.advancing, color: 'text-gain', name: strings.advancing },
    { glyph: '▼', count: breadth.declining, color: 'text-loss', name: strings.declining },
  ];
  return (
    <Panel
      title={strings.marketOverview}
      note={breadth.session === 'premarket' ? strings.premarket : null}
    >
      {breadth.advancing + breadth.declining > 0 ? (
        <>
          <BreadthGauge pct={breadth.advancingPct} />
          <div className="mt-4 grid grid-cols-2 gap-2">
            {counts.map(({ glyph, count, color, name }) => (
              <p key={glyph} className="flex flex-col items-center rounded-sm bg-raised py-2">
                <span className={classNames('figure font-semibold', color)}>
                  {glyph} {count.toLocaleString(localeForLanguage(language))}
                </span>
                <span className="text-xs text-muted">{name}</span>
              </p>
            ))}
          </div>
          {previous && (
            <p className="mt-3 text-center text-sm text-muted">
              <span className={changeColor(change || null)}>
                <span className="figure">{change > 0 ? `+${change}` : change}</span>{' '}
                {strings.points}
              </span>{' '}
              {strings.vsCloseOf}{' '}
              <bdi>{formatCalendarDate(previous.date, shortDate, localeForLanguage(language))}</bdi>
            </p>
          )}
          {trend && <BreadthTrendChart trend={trend} />}
        </>
      ) : (
        <EmptyState title={strings.waitingForBreadth}>{strings.breadthEmpty}</EmptyState>
      )}
      <p className="mt-3 text-center text-xs text-muted">
        <WrittenText>{localizeBreadthSource(breadth.source, language)}</WrittenText>
      </p>
    </Panel>
  );
}
