/*
 * Runs one generated strategy live through several simulated sessions, then has the server
 * backtest the same days, and returns a sentence for each signal that only one of the two
 * produced. Live signals are gathered from a page socket while the clock moves from session to
 * session. The backtest's trades are turned into the same "date: action" lines, so that both sides
 * can be compared as plain text. An empty list means that they agree.
 */
import { createServer } from 'node:http';
import { closeNow, listenOnLoopback } from '../../../app/platform/listening';
import { barSizeToSeconds } from '../../../app/shared/bar-sizes';
import { addDays } from '../../../app/shared/calendar-dates';
import type { BacktestReply, BacktestTrade } from '../../../app/shared/python-strategies';
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import { etToInstant } from '../../../app/shared/market-time';
import { Computer } from '../day/computer';
import { Market } from '../market/market';
import { DayClock } from '../world/clock';
import { PageSocket } from '../world/events';
import type { HttpReply, HttpRequest } from '../world/http-exchange';
import { LAB_PATH } from './lab-book';
import { toPriceMoves, writeLabStrategy, type LabPlan } from './plan';

/** The computer is awake from so long before the strategy's hours until so long after them. */
const MARGIN_MS = 600_000;

/** Compares a strategy's live signals with the backtest of the same days. */
export async function runLabDay(plan: LabPlan): Promise<string[]> {
  const { symbol, days, hours } = plan.market;
  const [firstDay, lastDay] = days;
  const [sessionStart, sessionEnd] = hours;
  const since = etToInstant(firstDay)!;
  const clock = new DayClock(etToInstant(addDays(firstDay, -3), '18:00')!);
  const market = new Market({ seed: plan.seed, moves: toPriceMoves(plan) });
  // The port comes first because the computer's environment needs its number. The handler names
  // `computer` before it exists, which works because it only runs once a request arrives.
  const port = await openHelperPort((request) => computer.handle(request));
  const computer: Computer = new Computer({
    environment: { PORT: String(port.number) },
    clock,
    market,
    // Signals count as filled.
    account: 'none',
    isWatched: false,
    seed: plan.seed,
  });
  try {
    await computer.start();
    const code = writeLabStrategy(plan, since);
    await computer.lab.add({ ...plan, symbol }, code, { sessionStart, sessionEnd });

    const signals: StrategySignal[] = [];
    const person = new PageSocket('person', clock, computer.findHub);
    person.on('python-strategy-signal', (signal) => {
      const { id } = signal as StrategySignal;
      signals.push(signal as StrategySignal);
      // A signal that waits for its user would block the next one.
      void computer.post(`${LAB_PATH}/signals/${id}/ack`, { status: 'dismissed' });
    });
    // Times of the form HH:MM sort as text: '22:00' > '02:30' means that the session ends on the
    // next date.
    const spansMidnight = sessionStart > sessionEnd;
    // A session from 22:00 to 02:30 that began the evening before also covers the first hours of
    // the first day.
    const firstStart = spansMidnight ? addDays(firstDay, -1) : firstDay;
    for (let date = firstStart; date <= lastDay; date = addDays(date, 1)) {
      clock.sleepUntil(etToInstant(date, sessionStart)! - MARGIN_MS);
      const end = etToInstant(spansMidnight ? addDays(date, 1) : date, sessionEnd)!;
      await clock.runUntil(end + MARGIN_MS);
    }

    const { trades, error } = await computer.post<Partial<BacktestReply>>(
      `${LAB_PATH}/lab1/backtest`,
      { startDate: firstDay, endDate: lastDay },
    );
    if (!trades) return [`The backtest failed: ${error}`];
    // Whatever comes after the last bar, only one of them has seen.
    const end = Math.min(clock.now - MARGIN_MS, etToInstant(addDays(lastDay, 1))!);
    // Signals carry the start of their bar, so one bar is taken off the end: with an end at 16:00
    // and bars of 5 minutes, the last one compared starts at 15:55. Comparing dates as text needs
    // both sides to be ISO strings in UTC.
    const lastBar = new Date(end - barSizeToSeconds(plan.barSize)! * 1000).toISOString();
    const describe = (list: readonly Pick<StrategySignal, 'action' | 'barDate'>[]) =>
      list
        .filter(({ barDate }) => barDate! <= lastBar)
        .map(({ action, barDate }) => `${barDate}: ${action}`);
    return compare(describe(signals), describe(trades.flatMap(toSignals)));
  } finally {
    // Runs after an early return or an error, too, so that no server keeps its port open.
    computer.shutDown();
    port.close();
  }
}

/** Backtests read their bars from the server over a real port, while the day's clock stands still. */
async function openHelperPort(handle: (request: HttpRequest) => Promise<HttpReply>) {
  const server = createServer((request, reply) => {
    const { method = 'GET', url = '/' } = request;
    // Only the method and the URL are passed on. Headers and body are left empty, so this port
    // suits plain reads.
    void handle({ method, url, headers: {}, body: '' }).then(({ status, body }) =>
      reply.writeHead(status, { 'content-type': 'application/json' }).end(body),
    );
  });
  return { number: await listenOnLoopback(server, 0), close: () => void closeNow(server) };
}

/**
 * One trade becomes two lines, its entry and its exit, as live signals come separately.
 */
const toSignals = ({ side, entryDate, exitDate, reason }: BacktestTrade) => [
  { action: `enter_${side}` as const, barDate: entryDate },
  // The last position of a backtest is closed without a signal.
  ...(reason === 'end_of_data' ? [] : [{ action: 'exit' as const, barDate: exitDate }]),
];

/**
 * Looks up each line in the other list, so the order in which signals came doesn't matter.
 */
function compare(live: string[], tested: string[]): string[] {
  const extra = live.filter((signal) => !tested.includes(signal));
  const missing = tested.filter((signal) => !live.includes(signal));
  return [
    ...extra.map((signal) => `Live alone signalled ${signal}.`),
    ...missing.map((signal) => `The backtest alone has ${signal}.`),
  ];
}
