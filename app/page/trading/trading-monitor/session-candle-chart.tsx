import { Maximize2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import {
  addPriceSeries,
  createMarketChart,
  toCandles,
  type Candle,
  type MarketChart,
  type PriceSeries,
} from '../../foundation/charts';
import { formatEtMinute } from '../../foundation/format';
import { Badge, Button, classNames, Spinner } from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';

interface SessionCandleChartProps {
  data: readonly MarketBar[];
  symbol: string;
  /** The formatted date. */
  date: string;
  loading: boolean;
  subtitle?: string;
  onFullScreen?: () => void;
  /** Pixels. */
  height?: number;
}

/** One symbol's candles for a day, with the values of the bar under the crosshair. */
export function SessionCandleChart({
  data,
  symbol,
  date,
  loading,
  subtitle,
  onFullScreen,
  height = 360,
}: SessionCandleChartProps) {
  const place = useRef<HTMLDivElement>(null);
  const drawing = useRef<{ chart: MarketChart; price: PriceSeries }>(null);
  const [hovered, setHovered] = useState<Candle | null>(null);

  useEffect(() => {
    const chart = createMarketChart(place.current!, {
      // No scrolling beyond the day, and the mouse wheel scrolls the page.
      timeScale: { fixLeftEdge: true, fixRightEdge: true },
      handleScale: { mouseWheel: false },
      handleScroll: { mouseWheel: false },
    });
    const price = addPriceSeries(chart, 'candle');
    chart.subscribeCrosshairMove(({ seriesData }) => {
      const bar = seriesData.get(price.series);
      setHovered(bar && 'open' in bar ? bar : null);
    });
    drawing.current = { chart, price };
    return () => chart.remove();
  }, []);

  useEffect(() => {
    drawing.current?.price.setCandles(toCandles(data));
    drawing.current?.chart.timeScale().fitContent();
  }, [data]);

  return (
    <section
      aria-label={`${symbol} on ${date}`}
      className="flex min-w-0 flex-col overflow-clip rounded-md border border-line bg-card shadow-card"
    >
      <header className="flex items-center gap-4 border-b border-line py-2 ps-4 pe-2">
        <div className="min-w-0">
          <h2 className="flex items-center gap-2 text-lg font-semibold">
            {symbol.toUpperCase()}
            <Badge tone="info">1m</Badge>
            <bdi className="text-base font-normal text-soft">{date}</bdi>
          </h2>
          <div className="flex min-h-4 gap-4 text-xs text-muted">
            {subtitle && <p className="shrink-0">{subtitle}</p>}
            {hovered && <BarReadout bar={hovered} />}
          </div>
        </div>
        {onFullScreen && (
          <Button
            tone="quiet"
            size="small"
            icon={<Maximize2 size={13} />}
            onClick={onFullScreen}
            className="ms-auto"
          >
            Full screen
          </Button>
        )}
      </header>
      <div className="relative">
        <div ref={place} style={{ height }} />
        {(loading || data.length === 0) && (
          <div
            className={classNames(
              'absolute inset-0 z-10 grid place-items-center text-soft',
              loading && 'bg-card/60 backdrop-blur-xs',
            )}
          >
            {loading ? (
              <Spinner label="Loading chart…" />
            ) : (
              'No price data available for this session.'
            )}
          </div>
        )}
      </div>
    </section>
  );
}

function BarReadout({ bar: { time, open, high, low, close } }: { bar: Candle }) {
  const prices = [
    { name: 'O', price: open, colour: 'text-soft' },
    { name: 'H', price: high, colour: 'text-gain' },
    { name: 'L', price: low, colour: 'text-loss' },
    { name: 'C', price: close, colour: close >= open ? 'text-gain' : 'text-loss' },
  ];
  return (
    <p className="figure flex min-w-0 gap-2.5 font-mono">
      <span>{formatEtMinute(time * 1000)}</span>
      {prices.map(({ name, price, colour }) => (
        <span key={name}>
          {name} <span className={colour}>{formatOrderPrice(price)}</span>
        </span>
      ))}
    </p>
  );
}
