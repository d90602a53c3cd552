import { judge } from '../judge';
import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import { play } from '../happenings';
import { Market } from '../market/market';
import { DayClock } from '../world/clock';
import { Computer } from './computer';
import type { DayPlan } from './plan';
import { startOf, stretchOf, timeOf } from './times';

const MINUTE_MS = 60_000;
/** Time enough for every order, retry and poll to come to an end. */
const CALM_MS = 4 * MINUTE_MS;
const NIGHT_WORK_MS = 7 * MINUTE_MS;

/** Returns what went wrong, in sentences; nothing after a good day. */
export async function runDay(plan: DayPlan): Promise<string[]> {
  const clock = new DayClock(startOf(plan, 0));
  const splitAt = etToInstant(etDateOf(startOf(plan, 1))!)!;
  const market = new Market(plan.seed, plan.split && { ...plan.split, at: splitAt });
  const computer = new Computer(plan, market, clock);
  try {
    await computer.start();
    clock.repeat(MINUTE_MS, computer.look);
    for (let stretch = 0; stretch <= plan.nights.length; stretch += 1) {
      if (stretch > 0) await spendNight(computer, stretch);
      const { secondsEarly = 0 } = plan.nights[stretch] ?? {};
      const end = timeOf(plan, (stretch + 1) * plan.stretchSeconds) - secondsEarly * 1000;
      for (const happening of plan.happenings) {
        if (stretchOf(plan, happening.second) !== stretch) continue;
        if (timeOf(plan, happening.second) > end) break;
        await clock.runUntil(timeOf(plan, happening.second));
        await play(happening, computer);
      }
      await clock.runUntil(end);
      market.calmDown(clock.now);
    }
    // In the end somebody looks, and can read the account.
    clock.wake();
    await computer.openApp();
    for (const strategy of computer.lab.strategies)
      if (strategy.runs.at(-1)!.until < Infinity) await computer.lab.switch(strategy);
    for (const window of computer.windows) {
      window.comeHome();
      window.look();
    }
    const outages = [computer.alpaca, computer.ib].flatMap((broker) => broker.outages);
    while (outages.some(({ to }) => to > clock.now)) await clock.wait(MINUTE_MS);
    await clock.wait(CALM_MS);
    return await judge(computer);
  } finally {
    computer.shutDown();
  }
}

async function spendNight(computer: Computer, stretch: number): Promise<void> {
  const { plan, clock } = computer;
  const { app } = plan.nights[stretch - 1]!;
  const morning = startOf(plan, stretch);
  if (plan.split && stretch === 1) {
    // Nobody can tell a split from an order that has just been sent.
    clock.wake();
    await computer.startServer();
    await clock.wait(MINUTE_MS);
  }
  if (app === 'is closed') computer.closeApp();
  if (app === 'wakes up at times') {
    // As the evening's trading ends, as the morning's begins, and while few people trade.
    const times = [
      [clock.now, '19:55'],
      [morning, '03:55'],
      [morning, '07:00'],
    ] as const;
    for (const [day, time] of times) {
      await clock.sleepThrough(etToInstant(etDateOf(day)!, time)!);
      await clock.wait(NIGHT_WORK_MS);
    }
  }
  await clock.sleepThrough(morning);
  await computer.openApp();
}
