import {
  ColorType,
  createChartEx,
  CrosshairMode,
  type ChartOptionsImpl,
  type DeepPartial,
  type IChartApiBase,
  type LayoutOptions,
  type TickMarkType,
} from 'lightweight-charts';
import { createMarketTimeScale } from './market-time-scale';
import { crosshairLabel, showsDays, tickLabel, type TimeAxis } from './time-labels';
import { tokenColor } from './token-color';

/** Times are whole epoch seconds, in both data and events. */
export type MarketChart = IChartApiBase<number>;

/** The library's options. Its logo stays: the licence asks for it. */
export type MarketChartOptions = Omit<DeepPartial<ChartOptionsImpl<number>>, 'layout'> & {
  layout?: DeepPartial<Omit<LayoutOptions, 'attributionLogo'>>;
};

/**
 * An empty chart that fills `place` and resizes with it, in our colours and Eastern Time. For daily
 * or longer bars set `timeScale.timeVisible` to false, for bars below a minute
 * `timeScale.secondsVisible` to true. The caller must call `remove()`.
 */
export function createMarketChart(
  place: HTMLElement,
  options: MarketChartOptions = {},
): MarketChart {
  let spanSeconds = Infinity;
  const timeAxis = (): TimeAxis => ({ spanSeconds, ...chart.options().timeScale });
  const grid = { color: tokenColor('track', 0.5) };
  const crosshairLine = {
    color: tokenColor('muted', 0.7),
    width: 1 as const,
    labelBackgroundColor: tokenColor('track'),
  };

  const chart: MarketChart = createChartEx(place, createMarketTimeScale(), {
    autoSize: true,
    layout: {
      background: { type: ColorType.Solid, color: 'transparent' },
      textColor: tokenColor('muted'),
      fontFamily: getComputedStyle(place).fontFamily,
      fontSize: 11,
      panes: { separatorColor: tokenColor('track'), separatorHoverColor: tokenColor('track') },
    },
    grid: { vertLines: grid, horzLines: grid },
    crosshair: {
      mode: CrosshairMode.Normal,
      vertLine: crosshairLine,
      horzLine: crosshairLine,
    },
    leftPriceScale: { borderVisible: false },
    rightPriceScale: { borderVisible: false },
    timeScale: {
      borderVisible: false,
      timeVisible: true,
      secondsVisible: false,
      lockVisibleTimeRangeOnResize: true,
      // A year of minutes fits too; bars closer than half a pixel are drawn as one.
      minBarSpacing: 0.005,
      enableConflation: true,
      tickMarkFormatter: (time: number, type: TickMarkType) => tickLabel(time, type, timeAxis()),
    },
    localization: {
      locale: 'en-US',
      timeFormatter: (time: number) => crosshairLabel(time, timeAxis()),
    },
  });
  chart.applyOptions(options);

  chart.timeScale().subscribeVisibleTimeRangeChange((range) => {
    const showedDays = showsDays(spanSeconds);
    spanSeconds = range ? range.to - range.from : Infinity;
    // Drops the labels that the library has cached, at the cost of another layout and paint.
    if (showsDays(spanSeconds) !== showedDays) chart.timeScale().applyOptions({});
  });
  return chart;
}
