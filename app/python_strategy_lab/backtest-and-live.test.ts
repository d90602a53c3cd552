/** Plays the same bars to a backtest and to the live runner, which must signal at the same times. */
import { readFileSync } from 'node:fs';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../tests/helpers/area-routes';
import { starterPath, starters } from '../../tests/helpers/starter-backtest';
import type { InternalLiveBarSubscription } from '../market_data';
import type { HistoricalBarsPayload } from '../shared/historical-bars';
import type { LiveBarEvent } from '../shared/live-bars';
import type { MarketBar } from '../shared/market-bars';
import { etToInstant } from '../shared/market-time';
import type { BacktestReply } from '../shared/python-strategies';
import { isRegularSession } from '../shared/trading-calendar';
import { backtestSavedStrategy } from './backtest';
import {
  clearDeployment,
  createPythonStrategyRunner,
  setDeployment,
  StrategyBarFeed,
} from './index';
import { savePythonStrategy } from './storage/registry';
import { listSignals } from './storage/signals';

await vi.hoisted(() => import('../../tests/helpers/own-data-root'));

const BAR_MS = 30 * 60_000;

let bars: MarketBar[];
const source = await serveRoutes('', (app) =>
  app.get('/api/strategy-backtest/historical-bars/:symbol', (_, reply) => {
    reply.json({ success: true, data: bars.filter(({ date }) => isRegularSession(date)) });
  }),
);
afterAll(source.stop);
afterEach(() => void vi.useRealTimers().unstubAllEnvs());

/** Ticks the runner at the end of each bar, from an hour before its first one. */
async function listLiveSignals(id: string): Promise<string[]> {
  const listeners = new Set<(event: LiveBarEvent) => void>();
  const barFeed = new StrategyBarFeed({
    marketDataRouter: {
      getHistoricalBars: async () =>
        ({ success: true, data: [] }) as unknown as HistoricalBarsPayload,
    },
    streamManager: {
      subscribeInternalLiveBars(_, onBar) {
        listeners.add(onBar);
        return { isActive: () => true, unsubscribe() {} } as InternalLiveBarSubscription;
      },
    },
  });
  const runner = createPythonStrategyRunner({ barFeed, getBars: (one) => barFeed.getBars(one) });
  const streamed = new Map(bars.map((bar) => [Date.parse(bar.date) + BAR_MS, bar]));
  const [first, last] = [Date.parse(bars[0]!.date), Date.parse(bars.at(-1)!.date)];
  vi.useFakeTimers({ toFake: ['Date'] });
  for (let now = first; now <= last + BAR_MS; now += BAR_MS) {
    vi.setSystemTime(now);
    const bar = streamed.get(now);
    if (bar) listeners.forEach((onBar) => onBar({ bar, isFinal: true } as LiveBarEvent));
    await runner.tick();
  }
  clearDeployment(id);
  return listSignals({ strategyId: id, limit: 500 })
    .reverse()
    .map(({ kind, reason, barDate, createdAt }) => {
      expect(Date.parse(createdAt) - Date.parse(barDate!)).toBe(BAR_MS);
      return `${barDate} ${kind === 'entry' ? kind : reason}`;
    });
}

/** Thanksgiving Day with the half day after it, and the Monday. */
const days = ['2026-11-25', '2026-11-26', '2026-11-27', '2026-11-30'];

test.each(starters)('%s signals live when its backtest trades', async (starter) => {
  vi.stubEnv('PORT', new URL(source.url).port);
  // Also before the open, after the close and on the holiday, at prices that must not count.
  bars = days.flatMap((day, dayIndex) =>
    Array.from({ length: 24 }, (_, index) => {
      const start = etToInstant(day, '07:00')! + index * BAR_MS;
      const date = new Date(start).toISOString();
      const priceAt = (step: number) =>
        isRegularSession(date)
          ? 100 - 4 * dayIndex + 3 * Math.sin(step / 1.05) + Math.sin(step * 1.7 + dayIndex)
          : 120;
      const [open, close] = [priceAt(index - 1), priceAt(index)];
      const [high, low] = [Math.max(open, close) + 0.1, Math.min(open, close) - 0.1];
      return { date, open, high, low, close, volume: 1000 + 100 * index };
    }),
  );
  const id = starter.replaceAll('_', '-');
  const params = { rsi_period: 4 };
  const code = readFileSync(starterPath(starter), 'utf8');
  savePythonStrategy({ id, symbol: 'AAPL', barSize: '30 mins', code, params });
  setDeployment(id, {});

  const { trades } = (await backtestSavedStrategy(id, {})) as unknown as BacktestReply;
  const expected = trades.flatMap(({ entryDate, exitDate, reason }) => [
    `${entryDate} entry`,
    ...(reason === 'end_of_data' ? [] : [`${exitDate} ${reason}`]),
  ]);
  expect(new Set(expected.map((line) => line.slice(0, 10)))).toEqual(
    new Set(days.filter((day) => day !== '2026-11-26')),
  );
  expect(await listLiveSignals(id)).toEqual(expected);
});
