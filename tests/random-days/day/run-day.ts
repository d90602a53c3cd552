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
import { startOf, stretchOf, timeOf } from './times';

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
    for (const strategy of plan.labStrategies) {
      const code = writeLabStrategy(strategy, etToInstant(plan.opening.date)!);
      const { ignoreOpenPosition } = strategy;
      // Few bars are quickly passed on.
      await computer.lab.add(strategy, code, { ignoreOpenPosition, lookbackDays: 1 });
    }
    for (let count = 0; count < plan.windows; count += 1) await computer.openWindow();
    for (let stretch = 0; stretch <= plan.nights.length; stretch += 1) {
      if (stretch > 0) await spendNight(plan, stretch, { computer, clock });
      for (const happening of plan.happenings) {
        if (stretchOf(plan, happening.second) !== stretch) continue;
        await clock.runUntil(timeOf(plan, happening.second));
        await play(happening, { computer, clock, market });
      }
      await clock.runUntil(timeOf(plan, (stretch + 1) * plan.stretchSeconds));
    }
    // In the end somebody looks, and can read the account.
    clock.wake();
    computer.alpaca.goAway(0);
    await computer.openApp();
    await computer.lab.startAll();
    for (const window of computer.windows) {
      window.comeHome();
      window.look();
    }
    await clock.runUntil(clock.now + CALM_MS);
    return await judge({ plan, startTime, clock, market, computer });
  } finally {
    computer.shutDown();
  }
}

async function spendNight(
  plan: DayPlan,
  stretch: number,
  { computer, clock }: Record<'computer', Computer> & Record<'clock', DayClock>,
): Promise<void> {
  const { app } = plan.nights[stretch - 1]!;
  const morning = startOf(plan, stretch);
  if (plan.split && stretch === 1) {
    // Nobody can tell a split from an order that has just been sent.
    clock.wake();
    await computer.startServer();
    await computer.wait(MINUTE_MS);
  }
  if (app === 'is closed') computer.closeApp();
  if (app === 'is awake while shares trade') {
    await clock.runUntil(clock.now + AWAKE_MS);
    await clock.sleepThrough(morning - AWAKE_MS);
    await clock.runUntil(morning);
  } else await clock.sleepThrough(morning);
  await computer.openApp();
}

/** What the day's plan says about prices and their feed. All periods end before a night. */
function toMarketEvents(plan: DayPlan): MarketEvents {
  const events: MarketEvents = { moves: [], halts: [], feedFaults: [], splits: [] };
  if (plan.split) {
    const at = etToInstant(etDateOf(startOf(plan, 1))!)!;
    events.splits.push({ ...plan.split, at });
  }
  for (const happening of plan.happenings) {
    const { second } = happening;
    const seconds = 'seconds' in happening ? happening.seconds : 0;
    const lastSecond = (stretchOf(plan, second) + 1) * plan.stretchSeconds;
    const period = {
      from: timeOf(plan, second),
      to: timeOf(plan, Math.min(lastSecond, second + seconds)),
    };
    typeOf(happening).plan?.(events, happening, period);
  }
  return events;
}
