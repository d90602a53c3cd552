import { addDays } from '../../../app/shared/calendar-dates';
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import { etToInstant } from '../../../app/shared/market-time';
import { Computer } from '../day/computer';
import { Market } from '../market/market';
import { DayClock } from '../world/clock';
import { PageSocket } from '../world/events';
import { openHelperPort } from './helper-port';
import { LAB_SYMBOL, toPriceMoves, writeLabStrategy, type LabPlan } from './plan';

const strategies = '/api/python-strategies';

interface Trade {
  side: 'long' | 'short';
  entryDate: string;
  exitDate: string;
  reason: string;
}

/** Compares a strategy's live signals with the backtest of the same days. */
export async function runLabDay(plan: LabPlan, console: Partial<Console>): Promise<string[]> {
  const { evening, firstDay, lastDay } = plan.period;
  const startTime = etToInstant(evening, '18:00')!;
  const clock = new DayClock(startTime);
  const market = new Market({ seed: plan.seed, moves: toPriceMoves(plan, startTime) });
  const port = await openHelperPort((request) => computer.handle(request));
  const computer: Computer = new Computer({
    environment: { PORT: String(port.number) },
    clock,
    market,
    console,
    broker: 'simulation',
    isWatched: false,
    isLabModelled: true,
    nextDelayMs: () => 1,
  });
  try {
    await computer.start();
    const strategy = { id: 'random', symbol: LAB_SYMBOL, barSize: plan.barSize };
    await computer.deployLabStrategy({ ...strategy, code: writeLabStrategy(plan) });

    const signals: StrategySignal[] = [];
    const person = new PageSocket('person', clock, computer.findHub);
    person.on('python-strategy-signal', (signal) => {
      const { id } = signal as StrategySignal;
      signals.push(signal as StrategySignal);
      // A signal that waits for its user would block the next one.
      void computer.post(`${strategies}/signals/${id}/ack`, { status: 'dismissed' });
    });
    for (let date = firstDay as string; date <= lastDay; date = addDays(date, 1)) {
      // Nobody trades at night, and the computer sleeps.
      clock.sleepUntil(etToInstant(date, '09:20')!);
      await clock.runUntil(etToInstant(date, '16:10')!);
    }

    const period = { startDate: firstDay, endDate: lastDay };
    const { trades, error } = await computer.post<{ trades?: Trade[]; error?: string }>(
      `${strategies}/random/backtest`,
      period,
    );
    if (!trades) return [`The backtest failed: ${error}`];
    const live = signals.map(({ action, barDate }) => `${barDate}: ${action}`);
    return compare(live, trades.flatMap(describeTrade));
  } finally {
    computer.shutDown();
    port.close();
  }
}

const describeTrade = ({ side, entryDate, exitDate, reason }: Trade) => [
  `${entryDate}: enter_${side}`,
  // The last position of a backtest is closed without a signal.
  ...(reason === 'end_of_data' ? [] : [`${exitDate}: exit`]),
];

function compare(live: string[], tested: string[]): string[] {
  const extra = live.filter((signal) => !tested.includes(signal));
  const missing = tested.filter((signal) => !live.includes(signal));
  return [
    ...extra.map((signal) => `Live alone signalled ${signal}.`),
    ...missing.map((signal) => `The backtest alone has ${signal}.`),
  ];
}
