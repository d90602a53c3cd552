import type { ISeriesPrimitive, SeriesAttachedParameter, SeriesType } from 'lightweight-charts';
import type { ChartSeries } from './series';

export interface ChartCanvas {
  context: CanvasRenderingContext2D;
  /** The size of the price pane, in CSS pixels. */
  width: number;
  height: number;
}

/**
 * Paints over the series on each frame of the chart, so that drawings move with the prices. Returns
 * a function that requests a repaint.
 */
export function drawOnChart(series: ChartSeries, draw: (canvas: ChartCanvas) => void): () => void {
  let attached: SeriesAttachedParameter<number, SeriesType> | null = null;
  const views: ReturnType<NonNullable<ISeriesPrimitive<number>['paneViews']>> = [
    {
      zOrder: () => 'top',
      renderer: () => ({
        draw: (target) =>
          target.useMediaCoordinateSpace(({ context, mediaSize }) =>
            draw({ context, ...mediaSize }),
          ),
      }),
    },
  ];
  series.attachPrimitive({
    attached: (parameters) => (attached = parameters),
    paneViews: () => views,
  });
  return () => attached?.requestUpdate();
}
