/** Python strategies over several days, on each of which the user is there for a few minutes. */
import fc from 'fast-check';
import { addDays } from '../../../app/shared/calendar-dates';
import { etToInstant } from '../../../app/shared/market-time';
import { Computer, LAB_PATH } from '../day/computer';
import { symbol } from '../day/symbols';
import { happenings, play, type GroupWeights, type Happening } from '../happenings';
import { Market, type Split } from '../market/market';
import { DayClock } from '../world/clock';
import { checkStrategies, reportingPosition, type LabStrategy } from './check-strategies';
import { labStrategyDetails, writeLabStrategy, type LabStrategyPlan } from './plan';

/**
 * A Monday. With three visits, the days are 28, 29 and 30 December, all before the holiday.
 */
const FIRST_DAY = '2026-12-28';
const VISIT_SECONDS = 4 * 60;
/** Until the last orders have been filled, and strategies have decided again. */
const CALM_MS = 60_000;

interface Visit {
  /** In Eastern Time. */
  time: string;
  /** After the last one, the app is closed at once. */
  happenings: Happening[];
  /** When the user stops a strategy, or starts it again, perhaps days later. */
  switches: { second: number; strategy: number }[];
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

/**
 * The weights of an account are spread last, so they add to the usual ones or replace them. The
 * repeated 'long' makes three of four strategies buy first.
 */
const atBroker = (account: LabNightsPlan['account'], weights: GroupWeights = {}) =>
  fc.record<LabNightsPlan>({
    seed: fc.noShrink(fc.nat()),
    account: fc.constant(account),
    strategies: fc.array(
      fc.record({
        symbol,
        ignoreOpenPosition: fc.boolean(),
        ...labStrategyDetails('1 min'),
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
        switches: fc.array(
          fc.record({
            second: fc.integer({ min: 1, max: VISIT_SECONDS }),
            strategy: fc.nat({ max: 1 }),
          }),
          { maxLength: 2 },
        ),
      }),
      { minLength: 3, maxLength: 3 },
    ),
    split: fc.option(fc.record({ symbol, factor: fc.constantFrom(2, 0.1) })),
  });

/**
 * Without this, fast-check favours small and extreme values, and plans would be less evenly spread
 * over their ranges.
 */
export const labNights = fc.noBias(
  fc.oneof(
    atBroker('simulation'),
    atBroker('alpaca', { holdings: 1 }),
    atBroker('ib', { holdings: 1 }),
  ),
);

export async function runLabNights(plan: LabNightsPlan): Promise<string[]> {
  const starts = plan.visits.map(({ time }, day) => etToInstant(addDays(FIRST_DAY, day), time)!);
  const clock = new DayClock(starts[0]!);
  // The split takes effect at midnight in New York, between the first visit and the second, while
  // the app is closed.
  const splits = plan.split ? [{ ...plan.split, at: etToInstant(addDays(FIRST_DAY, 1))! }] : [];
  const market = new Market({ seed: plan.seed, moves: [], splits });
  const computer = new Computer({ ...plan, isWatched: true, clock, market });
  const strategies = plan.strategies.map((one, index) => ({
    ...one,
    id: `lab${index + 1}`,
    // Few bars are quickly passed on.
    lookbackDays: 1,
    runs: [] as LabStrategy['runs'],
  }));
  // Needs at least one run, which the first deployment below adds before anything is switched.
  const isActive = ({ runs }: LabStrategy) => runs.at(-1)!.until === Infinity;
  // Notes the time before the request is sent, so a run begins or ends at the moment when the user
  // acts, not when the server replies.
  const switchStrategy = async (strategy: (typeof strategies)[number]) => {
    const { id, runs } = strategy;
    const action = isActive(strategy) ? 'undeploy' : 'deploy';
    if (action === 'deploy') runs.push({ from: clock.now, until: Infinity });
    else runs.at(-1)!.until = clock.now;
    await computer.letTimePass(computer.post(`${LAB_PATH}/${id}/${action}`, strategy));
  };
  try {
    await computer.start();
    for (const strategy of strategies) {
      const code = reportingPosition(writeLabStrategy(strategy, etToInstant(FIRST_DAY)!));
      // This opens the first run. Later switches only read and extend this list.
      strategy.runs.push({ from: clock.now, until: Infinity });
      await computer.deployLabStrategy({ ...strategy, code }, strategy);
    }
    for (const [day, visit] of plan.visits.entries()) {
      // Between two visits, the server is brought up once more, the app is closed, and the clock
      // sleeps until the next visit begins. The server is then started again before a window
      // opens.
      if (day > 0) {
        clock.wake();
        await computer.startServer();
        // Nobody can tell a split from an order that has just been sent.
        if (plan.split && day === 1) await clock.runUntil(clock.now + CALM_MS);
        computer.closeApp();
        await clock.sleepThrough(starts[day]!);
        await computer.startServer();
      }
      await computer.openWindow();
      const events = [...visit.happenings, ...visit.switches];
      // Happenings and switches share one timeline. The sort is stable, so at the same second a
      // happening comes before a switch.
      for (const event of events.toSorted((first, next) => first.second - next.second)) {
        // Seconds count from the planned start of the visit: second 90 of a visit at 09:31 is
        // 09:32:30.
        await clock.runUntil(starts[day]! + event.second * 1000);
        if ('kind' in event) {
          await play(event, { computer, clock, market });
          continue;
        }
        // An earlier happening may have left the computer asleep or its server down, and a switch
        // needs both.
        clock.wake();
        await computer.startServer();
        // A plan may name the second strategy where there is only one: 1 % 1 gives 0, so the
        // switch goes to the first.
        await switchStrategy(strategies[event.strategy % strategies.length]!);
      }
    }
    clock.wake();
    await computer.startServer();
    // Strategies that the user left stopped are started again, so each has an open run when the
    // check begins, and the calm minute gives them time to act.
    for (const strategy of strategies) if (!isActive(strategy)) await switchStrategy(strategy);
    await clock.runUntil(clock.now + CALM_MS);
    // The await matters: without it, the computer would be shut down while the check still uses
    // it.
    return await checkStrategies({ computer, clock, market, strategies });
  } finally {
    computer.shutDown();
  }
}
