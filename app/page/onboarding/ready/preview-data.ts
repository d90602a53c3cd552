/** The fixed sample data of the workspace preview. */
import {
  Bell,
  ChartCandlestick,
  ChartColumn,
  FlaskConical,
  House,
  MessageSquareText,
  Search,
  Settings,
  Star,
} from 'lucide-react';

/** The sample day's trend at `progress` from 0 to 1. */
function trendAt(progress: number): number {
  if (progress < 0.22) return 201.2 + 23 * progress;
  if (progress < 0.35) return 206.1 - 44 * (progress - 0.22);
  if (progress < 0.5) return 200.4 + 18 * (progress - 0.35);
  if (progress < 0.62) return 203.1 - 14 * (progress - 0.5);
  if (progress < 0.82) return 201.8 + 34 * (progress - 0.62);
  return 208.6 + 21 * (progress - 0.82);
}

const heightOf = (price: number) => 252 - ((price - 198) / 15) * 190;

/** In the chart's 640 by 270 coordinates. */
function buildCandle(index: number) {
  const close = trendAt(index / 75) + 0.42 * Math.sin(1.7 * index) + 0.28 * Math.sin(0.47 * index);
  const open = close + 0.62 * Math.sin(1.18 * index + 1.1);
  const [bottom, top] = [Math.min(open, close), Math.max(open, close)];
  return {
    x: 22 + 7.55 * index,
    wickTop: heightOf(top + 0.36 + 0.06 * (index % 4)),
    wickBottom: heightOf(bottom - 0.34 - 0.07 * (index % 3)),
    bodyTop: heightOf(top),
    bodyHeight: Math.max(2, heightOf(bottom) - heightOf(top)),
    isUp: close >= open,
  };
}

export const onboardingPreviewData = {
  rows: [
    { symbol: 'TSLA', price: '$210.71', change: '+2.10 (1.01%)', isUp: true },
    { symbol: 'NVDA', price: '$947.12', change: '+21.73 (2.35%)', isUp: true },
    { symbol: 'SOXL', price: '$45.67', change: '+1.32 (2.97%)', isUp: true },
    { symbol: 'AMD', price: '$483.34', change: '+15.83 (3.39%)', isUp: true },
    { symbol: 'BTC-USD', price: '$77,029.19', change: '-252.36 (-0.33%)', isUp: false },
  ],
  timeframes: ['15s', '30s', '1m', '2m', '5m', '15m', '30m', '1h', '4h', 'D'],
  candles: Array.from({ length: 76 }, (_, index) => buildCandle(index)),
  priceLabels: [
    { text: '212.00', y: 39 },
    { text: '211.00', y: 85 },
    { text: '208.00', y: 130 },
    { text: '206.00', y: 174 },
    { text: '200.00', y: 219 },
  ],
  timeLabels: ['06:30 AM', '07:00 AM', '07:30 AM', '08:00 AM', '08:50 AM'],
  sideBarIcons: [House, ChartCandlestick, Search, Bell, FlaskConical, ChartColumn, Settings],
  quickSteps: [
    { index: 0, icon: Star },
    { index: 1, icon: MessageSquareText },
    { index: 2, icon: FlaskConical },
  ],
} as const;
