import { judge } from '../judge';
import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import { play, typeOf } from '../happenings';
import { Market, type MarketEvents } from '../market/market';
import { writeLabStrategy } from '../lab/plan';
import { StrategyBook } from '../strategies/book';
import { DayClock } from '../world/clock';
import { Computer } from './computer';
import type { DayPlan } from './plan';
import { PAIR, SYMBOLS } from './symbols';
import { startOf, STRETCH_SECONDS, stretchOf, timeOf } from './times';

const MINUTE_MS = 60_000;
/** Time enough for every order, retry and poll to come to an end. */
const CALM_MS = 4 * MINUTE_MS;
/** How long an app stays awake after the evening and before the morning: while shares trade. */
const AWAKE_MS = 5.5 * 60 * MINUTE_MS;

/** Returns what went wrong, in sentences; nothing after a good day. */
export async function runDay(plan: DayPlan): Promise<string[]> {
  const startTime = startOf(plan, 0);
  const clock = new DayClock(startTime);
  const market = new Market({ seed: plan.seed, ...toMarketEvents(plan) });
  const computer = new Computer({ ...plan, clock, market });
  try {
    computer.storeLimits(plan.limits);
    computer.storeStrategies(
      new StrategyBook(plan.strategies, {
        startPrices: Object.fromEntries(
          [...SYMBOLS, PAIR].map((symbol) => [symbol, market.priceAt(symbol, startTime)]),
        ),
        startTime,
        timeOf: (second) => timeOf(plan, second),
        direction: plan.direction,
      }),
    );
    await computer.start(plan.held);
    for (const [index, strategy] of plan.labStrategies.entries())
      await computer.deployLabStrategy({
        ...strategy,
        id: `lab${index + 1}`,
        code: writeLabStrategy(strategy, etToInstant(plan.opening.date)!),
      });
    for (let count = 0; count < plan.windows; count += 1) await computer.openWindow();
    const playStretch = async (stretch: number) => {
      for (const happening of plan.happenings) {
        if (stretchOf(happening.second) !== stretch) continue;
        await clock.runUntil(timeOf(plan, happening.second));
        await play(happening, { computer, clock, market });
      }
      await clock.runUntil(timeOf(plan, (stretch + 1) * STRETCH_SECONDS));
    };
    await playStretch(0);
    if (plan.night) {
      const morning = startOf(plan, 1);
      if (plan.night.app === 'is closed') computer.closeApp();
      if (plan.night.app === 'is awake while shares trade') {
        await clock.runUntil(clock.now + AWAKE_MS);
        await clock.sleepThrough(morning - AWAKE_MS);
        await clock.runUntil(morning);
      } else await clock.sleepThrough(morning);
      await computer.startServer();
      if (computer.windows.length === 0) await computer.openWindow();
      await playStretch(1);
    }
    // In the end somebody looks.
    clock.wake();
    await computer.startServer();
    if (computer.windows.length === 0) await computer.openWindow();
    computer.windows.forEach((window) => window.look());
    await clock.runUntil(clock.now + CALM_MS);
    return await judge({ plan, startTime, clock, market, computer });
  } finally {
    computer.shutDown();
  }
}

/** What the day's plan says about prices and their feed. All periods end before a night. */
function toMarketEvents(plan: DayPlan): MarketEvents {
  const events: MarketEvents = { moves: [], halts: [], feedFaults: [], splits: [] };
  if (plan.night?.split) {
    const at = etToInstant(etDateOf(startOf(plan, 1))!)!;
    events.splits.push({ ...plan.night.split, at });
  }
  for (const happening of plan.happenings) {
    const { second } = happening;
    const seconds = 'seconds' in happening ? happening.seconds : 0;
    const lastSecond = (stretchOf(second) + 1) * STRETCH_SECONDS;
    const period = {
      from: timeOf(plan, second),
      to: timeOf(plan, Math.min(lastSecond, second + seconds)),
    };
    typeOf(happening).plan?.(events, happening, period);
  }
  return events;
}
