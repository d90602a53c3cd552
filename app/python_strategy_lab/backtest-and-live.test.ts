/** Plays the same bars to a backtest and to the live runner, which must signal at the same times. */
import { readFileSync, rmSync } from 'node:fs';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../tests/helpers/area-routes';
import { starterPath, starters, type Starter } from '../../tests/helpers/starter-backtest';
import type { InternalLiveBarSubscription } from '../market_data';
import type { HistoricalBarsPayload } from '../shared/historical-bars';
import type { LiveBarEvent } from '../shared/live-bars';
import type { MarketBar } from '../shared/market-bars';
import { etDateOf, etToInstant } from '../shared/market-time';
import type { BacktestReply } from '../shared/python-strategies';
import { isRegularSession } from '../shared/trading-calendar';
import { backtestSavedStrategy } from './backtest';
import { SIGNALS_FILE } from './config';
import {
  clearDeployment,
  createPythonStrategyRunner,
  setDeployment,
  StrategyBarFeed,
} from './index';
import { savePythonStrategy } from './storage/registry';
import { listSignals } from './storage/signals';

const BAR_MS = 30 * 60_000;

let bars: MarketBar[];
const source = await serveRoutes('', (app) =>
  app.get('/api/strategy-backtest/historical-bars/:symbol', (_, reply) => {
    reply.json({ success: true, data: bars.filter(({ date }) => isRegularSession(date)) });
  }),
);
afterAll(source.stop);
afterEach(() => {
  vi.useRealTimers().unstubAllEnvs();
  rmSync(SIGNALS_FILE);
});

/** Thanksgiving Day with the half day after it, and the Monday. */
const days = ['2026-11-25', '2026-11-26', '2026-11-27', '2026-11-30'];

const startsOf = (day: string) =>
  Array.from({ length: 24 }, (_, index) => etToInstant(day, '07:00')! + index * BAR_MS);

/** Starts the runner with the history so far, as when the user opens the app. */
function startRunner() {
  let onBar: (event: LiveBarEvent) => void = () => {};
  const listHistory = () =>
    bars.filter(({ date }) => isRegularSession(date) && Date.parse(date) + BAR_MS <= Date.now());
  const barFeed = new StrategyBarFeed({
    marketDataRouter: {
      getHistoricalBars: async () =>
        ({ success: true, data: listHistory() }) as HistoricalBarsPayload,
    },
    streamManager: {
      subscribeInternalLiveBars(_, listener) {
        onBar = listener;
        return { isActive: () => true, unsubscribe() {} } as InternalLiveBarSubscription;
      },
    },
  });
  const runner = createPythonStrategyRunner({
    barFeed,
    getBars: (one) => barFeed.getBars(one),
    getAccount: () => Promise.resolve(null),
  });
  return { runner, stream: (bar: MarketBar) => onBar({ bar, isFinal: true } as LiveBarEvent) };
}

/** Opens the app each morning and ticks the runner at the end of each bar. */
async function listLiveSignals(id: string): Promise<string[]> {
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const day of days) {
    vi.setSystemTime(startsOf(day)[0]!);
    const { runner, stream } = startRunner();
    await runner.tick();
    for (const start of startsOf(day)) {
      vi.setSystemTime(start + BAR_MS);
      stream(bars.find(({ date }) => Date.parse(date) === start)!);
      await runner.tick();
    }
  }
  clearDeployment(id);
  return listSignals({ strategyId: id, limit: 500 })
    .reverse()
    .map(({ kind, reason, barDate, createdAt }) => {
      expect(Date.parse(createdAt) - Date.parse(barDate!)).toBe(BAR_MS);
      return `${barDate} ${kind === 'entry' ? kind : reason}`;
    });
}

test.each<[Starter, object]>([
  ...starters.map((starter): [Starter, object] => [starter, {}]),
  // Its stop fills after these hours.
  ['vwap_reclaim', { sessionStart: '10:00', sessionEnd: '11:30' }],
])('%s, deployed with %j, signals live when its backtest trades', async (starter, deployment) => {
  vi.stubEnv('PORT', new URL(source.url).port);
  // Also before the open, after the close and on the holiday, at prices that must not count.
  bars = days.flatMap((day, dayIndex) =>
    startsOf(day).map((start, index) => {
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
  // It owns what it has bought since it was created.
  vi.useFakeTimers({ toFake: ['Date'], now: startsOf(days[0]!)[0]! });
  savePythonStrategy({ id, symbol: 'AAPL', barSize: '30 mins', code, params });
  setDeployment(id, deployment);
  vi.useRealTimers();

  const { trades } = (await backtestSavedStrategy(id, {})) as unknown as BacktestReply;
  if (starter === 'opening_range_breakout') {
    const isHeldOvernight = (trade: (typeof trades)[number]) =>
      etDateOf(trade.entryDate) !== etDateOf(trade.exitDate);
    expect(trades.filter(isHeldOvernight)).toEqual([]);
  }
  const expected = trades.flatMap(({ entryDate, exitDate, reason }) => [
    `${entryDate} entry`,
    ...(reason === 'end_of_data' ? [] : [`${exitDate} ${reason}`]),
  ]);
  expect(new Set(expected.map((line) => line.slice(0, 10)))).toEqual(
    new Set(days.filter((day) => day !== '2026-11-26')),
  );
  expect(await listLiveSignals(id)).toEqual(expected);
});
