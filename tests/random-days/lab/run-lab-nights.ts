/** Python strategies over several days, on each of which the user is there for a few minutes. */
import fc from 'fast-check';
import { createBits } from '../../../stand-ins/market-feed/random';
import { addDays } from '../../../app/shared/calendar-dates';
import { etToInstant } from '../../../app/shared/market-time';
import { Computer } from '../day/computer';
import { SYMBOLS } from '../day/symbols';
import { happenings, play, type GroupWeights, type Happening } from '../happenings';
import { Market, type Split } from '../market/market';
import { DayClock } from '../world/clock';
import { checkStrategies, reportingPosition } from './check-strategies';
import { labStrategyDetails, writeLabStrategy, type LabStrategyPlan } from './plan';

const FIRST_DAY = '2026-12-28';
const SECOND_MS = 1000;
const VISIT_SECONDS = 4 * 60;
/** Until the last orders have been filled, and strategies have decided again. */
const CALM_MS = 60 * SECOND_MS;
const MAX_DELAY_MS = 40;

interface Visit {
  /** In Eastern Time. */
  time: string;
  /** After the last one, the app is closed at once. */
  happenings: Happening[];
  /** Whether the strategies were stopped in the night before. */
  restarts: boolean;
}

export interface LabNightsPlan {
  seed: number;
  account: 'simulation' | 'alpaca' | 'ib';
  strategies: (LabStrategyPlan & { symbol: string; ignoreOpenPosition: boolean })[];
  /** One each day. */
  visits: Visit[];
  /** In the first night. */
  split: Pick<Split, 'symbol' | 'factor'> | null;
}

const symbol = fc.constantFrom(...SYMBOLS);

const atBroker = (account: LabNightsPlan['account'], weights: GroupWeights = {}) =>
  fc.record<LabNightsPlan>({
    seed: fc.noShrink(fc.nat()),
    account: fc.constant(account),
    strategies: fc.array(
      fc.record({
        symbol,
        ignoreOpenPosition: fc.boolean(),
        ...labStrategyDetails('1 min'),
        // Signals come often.
        movePercent: fc.constantFrom(0, 0.1),
        direction: fc.constantFrom('long', 'long', 'long', 'short'),
      }),
      { minLength: 1, maxLength: 2 },
    ),
    visits: fc.array(
      fc.record<Visit>({
        time: fc.constantFrom('09:31', '15:45'),
        happenings: happenings(
          { signals: 8, person: 2, computer: 1, ...weights },
          { minLength: 2, maxLength: 5 },
          VISIT_SECONDS,
        ),
        restarts: fc.boolean(),
      }),
      { minLength: 3, maxLength: 3 },
    ),
    split: fc.option(fc.record({ symbol, factor: fc.constantFrom(2, 0.1) })),
  });

export const labNights = fc.noBias(
  fc.oneof(
    atBroker('simulation'),
    atBroker('alpaca', { holdings: 1 }),
    atBroker('ib', { holdings: 1 }),
  ),
);

export async function runLabNights(
  plan: LabNightsPlan,
  console: Partial<Console>,
): Promise<string[]> {
  const starts = plan.visits.map(({ time }, day) => etToInstant(addDays(FIRST_DAY, day), time)!);
  const clock = new DayClock(starts[0]!);
  const splits = plan.split ? [{ ...plan.split, at: etToInstant(addDays(FIRST_DAY, 1))! }] : [];
  const market = new Market({ seed: plan.seed, moves: [], splits });
  const nextBits = createBits(plan.seed);
  const computer = new Computer({
    account: plan.account,
    isWatched: true,
    clock,
    market,
    console,
    nextDelayMs: () => 1 + (nextBits() % MAX_DELAY_MS),
  });
  const strategies = plan.strategies.map((one, index) => ({
    ...one,
    id: `lab${index + 1}`,
    // Few bars are quickly passed on.
    lookbackDays: 1,
  }));
  const callEach = async (action: string) => {
    for (const strategy of strategies)
      await computer.post(`/api/python-strategies/${strategy.id}/${action}`, strategy);
  };
  const realRandom = Math.random;
  Math.random = () => nextBits() / 2 ** 32;
  try {
    await computer.start();
    for (const strategy of strategies) {
      const code = reportingPosition(writeLabStrategy(strategy, etToInstant(FIRST_DAY)!));
      await computer.deployLabStrategy({ ...strategy, code }, strategy);
    }
    for (const [day, visit] of plan.visits.entries()) {
      if (day > 0) {
        clock.wake();
        await computer.startServer();
        // Nobody can tell a split from an order that has just been sent.
        if (plan.split && day === 1) await clock.runUntil(clock.now + CALM_MS);
        if (visit.restarts) await callEach('undeploy');
        computer.closeApp();
        await clock.sleepThrough(starts[day]!);
        await computer.startServer();
        if (visit.restarts) await callEach('deploy');
      }
      await computer.openWindow();
      for (const happening of visit.happenings) {
        await clock.runUntil(starts[day]! + happening.second * SECOND_MS);
        await play(happening, { computer, clock, market });
      }
    }
    clock.wake();
    await computer.startServer();
    await clock.runUntil(clock.now + CALM_MS);
    return await checkStrategies({ computer, clock, market, strategies });
  } finally {
    computer.shutDown();
    Math.random = realRandom;
  }
}
