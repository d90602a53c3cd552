import '../../styles.css';
import { afterEach, beforeEach, describe, expect, it, vi, type MockInstance } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  addPriceSeries,
  addVolumeSeries,
  createMarketChart,
  dragPriceLines,
  toCandles,
  toVolumes,
  type MarketChart,
  type MarketChartOptions,
} from './index';

let place: HTMLElement;
let chart: MarketChart;
let write: MockInstance<CanvasRenderingContext2D['fillText']>;

beforeEach(() => {
  place = document.body.appendChild(document.createElement('div'));
  Object.assign(place.style, { position: 'fixed', inset: '0 auto auto 0' });
  Object.assign(place.style, { width: '800px', height: '400px' });
  write = vi.spyOn(CanvasRenderingContext2D.prototype, 'fillText');
});

afterEach(() => {
  if (place.childElementCount) chart.remove();
  place.remove();
  vi.restoreAllMocks();
});

/** Resolves once the chart has been resized and drawn. */
const drawn = () =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

async function open(options?: MarketChartOptions): Promise<void> {
  chart = createMarketChart(place, options);
  await drawn();
}

/** The texts drawn on the charts' canvases. */
const written = () => write.mock.calls.map(([text]) => text);

/** Bars that each rise by a dollar. */
function barsFrom(start: string, count: number, minutes: number) {
  return Array.from({ length: count }, (_, index) => {
    const date = new Date(Date.parse(start) + index * minutes * 60_000).toISOString();
    const price = 100 + index;
    return { date, open: price, high: price + 2, low: price - 1, close: price + 1, volume: 10 };
  });
}

describe('chart points', () => {
  it('are sorted by time, with one per second and none without a valid time', () => {
    const [first, second] = barsFrom('2025-03-05T14:30:00.900Z', 2, 1);
    const later = { ...first!, date: '2025-03-05T14:30:00.100Z', close: 90, volume: 7 };
    const bars = [second!, first!, later, { ...first!, date: '' }, { ...first!, date: '1970' }];
    expect(toCandles(bars)).toEqual([
      { time: Date.parse('2025-03-05T14:30:00Z') / 1000, open: 100, high: 102, low: 99, close: 90 },
      {
        time: Date.parse('2025-03-05T14:31:00Z') / 1000,
        open: 101,
        high: 103,
        low: 100,
        close: 102,
      },
    ]);
    const volumes = toVolumes(bars);
    expect(volumes.map(({ value }) => value)).toEqual([7, 10]);
    expect(volumes[0]!.color).not.toBe(volumes[1]!.color);
  });
});

it('handles three-digit hex colours, which minified styles contain', () => {
  const { style } = document.documentElement;
  style.setProperty('--color-loss', '#f57');
  const [bar] = barsFrom('2025-03-05T14:30:00Z', 1, 1);
  expect(toVolumes([{ ...bar!, close: 90 }])).toMatchObject([{ color: '#ff557766' }]);
  style.removeProperty('--color-loss');
});

describe('time axis', () => {
  async function show(bars: ReturnType<typeof barsFrom>, options?: MarketChartOptions) {
    await open(options);
    addPriceSeries(chart, 'line').setCandles(toCandles(bars));
    chart.timeScale().fitContent();
    await drawn();
  }

  it('labels one session with times in Eastern Time', async () => {
    await show(barsFrom('2025-01-15T09:00:00Z', 960, 1));
    expect(written()).toEqual(expect.arrayContaining(['09:00', '12:00', '15:00']));
    expect(written().filter((text) => /Jan/.test(text))).toEqual([]);
  });

  it('labels each day at its first bar in Eastern Time, not at midnight UTC', async () => {
    const days = ['2025-01-14', '2025-01-15', '2025-01-16'];
    await show(days.flatMap((day) => barsFrom(`${day}T09:00:00Z`, 192, 5)));
    expect(written()).toEqual(expect.arrayContaining(['Jan 15', 'Jan 16', '12:00']));
    for (const [text, x] of write.mock.calls) {
      if (!text.startsWith('Jan')) continue;
      const firstBar = Date.parse(`2025-${text.replace('Jan ', '01-')}T09:00:00Z`) / 1000;
      expect(Math.abs(x - chart.timeScale().timeToCoordinate(firstBar)!), text).toBeLessThan(2);
    }
  });

  it('shows dates for daily bars, and seconds for bars below a minute', async () => {
    await show(barsFrom('2024-12-30T14:30:00Z', 2, 24 * 60), { timeScale: { timeVisible: false } });
    expect(written()).toEqual(expect.arrayContaining(['Dec 30', 'Dec 31']));
    chart.remove();
    write.mockClear();
    await show(barsFrom('2025-07-15T13:30:00Z', 40, 0.25), { timeScale: { secondsVisible: true } });
    expect(written()).toContain('09:35:00');
  });
});

describe.each(['candle', 'mountain', 'line'] as const)('live updates of a %s series', (type) => {
  it('updates the last bar and appends new ones, without moving the view', async () => {
    await open();
    const price = addPriceSeries(chart, type);
    const bars = barsFrom('2025-03-05T14:30:00Z', 100, 1);
    expect(price.updateCandles(toCandles(bars.slice(0, 50)))).toBe(false);
    price.setCandles(toCandles(bars.slice(0, 50)));
    chart.timeScale().setVisibleLogicalRange({ from: 10, to: 20 });
    await drawn();

    const changed = bars.with(49, { ...bars[49]!, close: 500 });
    expect(price.updateCandles(toCandles(changed))).toBe(true);
    const shown = price.series.data();
    expect(shown).toHaveLength(100);
    expect(shown[49]).toMatchObject(type === 'candle' ? { close: 500 } : { value: 500 });
    expect(chart.timeScale().getVisibleLogicalRange()).toMatchObject({ from: 10, to: 20 });

    // Bars of another day don't continue the drawn ones.
    expect(price.updateCandles(toCandles(barsFrom('2025-03-06T14:30:00Z', 5, 1)))).toBe(false);
    expect(price.series.data()).toHaveLength(100);
  });
});

it('resizes with its container, keeps the library’s logo, and cleans up on remove', async () => {
  await open();
  addVolumeSeries(chart).setData(toVolumes(barsFrom('2025-03-05T14:30:00Z', 5, 1)));
  const logo = () => place.querySelector('a[href*="tradingview.com"]');
  await vi.waitFor(() => expect(logo()).toBeVisible());
  place.style.width = '300px';
  await vi.waitFor(() => expect(place.querySelector('table')!.clientWidth).toBe(300));
  chart.remove();
  expect(place.childElementCount).toBe(0);
});

describe('dragging a price line', () => {
  const onEnd = vi.fn();
  let priceAt: (y: number) => number;

  async function openWithLines(...heights: number[]) {
    await open();
    const { series, setCandles } = addPriceSeries(chart, 'candle');
    setCandles(toCandles(barsFrom('2025-03-05T14:30:00Z', 50, 1)));
    chart.timeScale().fitContent();
    await drawn();
    priceAt = (y) => series.coordinateToPrice(y)!;
    const lines = heights.map((y) => series.createPriceLine({ price: priceAt(y) }));
    const stop = dragPriceLines({
      place,
      series,
      getLines: () => lines,
      onEnd,
      onMove: (line, price) => line.applyOptions({ title: `to ${price.toFixed(2)}` }),
    });
    return { lines, stop };
  }

  const mouse = (type: string, y: number, target: EventTarget = place.querySelector('canvas')!) =>
    target.dispatchEvent(
      new MouseEvent(type, { bubbles: true, cancelable: true, clientX: 200, clientY: y }),
    );

  beforeEach(() => onEnd.mockReset());

  it('grabs the nearest line within ten pixels, and returns it after reporting the new price', async () => {
    const { lines, stop } = await openWithLines(100, 115);
    const view = chart.timeScale().getVisibleLogicalRange();
    const [, nearer] = lines;
    const from = nearer!.options().price;

    mouse('mousemove', 108);
    expect(place.style.cursor).toBe('ns-resize');
    mouse('mousedown', 108);
    mouse('mousemove', 200, document.body);
    expect(nearer!.options()).toMatchObject({
      price: priceAt(200),
      title: `to ${priceAt(200).toFixed(2)}`,
    });
    mouse('mouseup', 200, document.body);
    expect(nearer!.options().price).toBe(from);
    expect(onEnd.mock.calls).toEqual([[nearer, priceAt(200)]]);
    expect(chart.timeScale().getVisibleLogicalRange()).toEqual(view);

    mouse('mousedown', 125);
    mouse('mousemove', 300);
    mouse('mouseup', 300);
    expect(onEnd).toHaveBeenCalledOnce();
    stop();
  });

  it('is cancelled by Escape', async () => {
    const { lines, stop } = await openWithLines(100);
    const from = lines[0]!.options().price;
    mouse('mousedown', 100);
    mouse('mousemove', 200);
    await userEvent.keyboard('{Escape}');
    expect(onEnd.mock.calls).toEqual([[lines[0], null]]);
    mouse('mouseup', 200);
    expect(onEnd).toHaveBeenCalledOnce();
    expect(lines[0]!.options().price).toBe(from);
    stop();
  });
});
