import { createServer } from 'node:http';
import { closeNow, listenOnLoopback } from '../../../app/platform/listening';
import { barSizeToSeconds } from '../../../app/shared/bar-sizes';
import { etDateOf } from '../../../app/shared/market-time';
import type { BacktestReply, BacktestTrade } from '../../../app/shared/python-strategies';
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import type { Computer } from '../day/computer';
import { startOf } from '../day/times';
import { TICK_MS } from '../market/market';
import { absences } from '../happenings/absences';
import { LAB_PATH } from './lab-book';
import { MARGIN_SECONDS } from './sessions';

/** After so long without a price, the history is read again. */
const MAX_GAP_MS = 180_000;

/** Compares the live signals of the only strategy with a backtest of the same days. */
export async function checkBacktest(computer: Computer): Promise<string[]> {
  const { plan } = computer;
  const lastStart = startOf(plan, plan.nights.length);
  // Backtests read their bars from the server over a real port, while the day's clock stands still.
  const server = createServer(computer.server!.application);
  computer.server!.changeSettings({ PORT: String(await listenOnLoopback(server, 0)) });
  const { trades, error } = await computer
    .ask<Partial<BacktestReply>>(`${LAB_PATH}/lab1/backtest`, {
      startDate: plan.opening.date,
      endDate: etDateOf(lastStart + plan.stretchSeconds * 1000),
    })
    .finally(() => closeNow(server));
  if (!trades) return [`The backtest failed: ${error}`];

  // Whatever comes after the last bar, only one of them has seen.
  const barSeconds = barSizeToSeconds(plan.labStrategies[0]!.barSize)!;
  const lastBar = new Date(lastStart + (plan.stretchSeconds - barSeconds) * 1000).toISOString();
  const describe = (list: readonly Pick<StrategySignal, 'action' | 'barDate'>[]) =>
    list
      .filter(({ barDate }) => barDate! <= lastBar)
      .map(({ action, barDate }) => `${barDate}: ${action}`);
  const live = describe(await computer.lab.listSignals());
  const tested = trades.map((trade) => describe(toSignals(trade))).filter(({ length }) => length);
  const isAlwaysThere = plan.happenings.every(({ kind }) => !(kind in absences));
  // Whoever comes back only after the close gets the last exit on the next day.
  const closesAt = plan.stretchSeconds * (plan.nights.length + 1) - MARGIN_SECONDS;
  const isBackLate = plan.happenings.some(
    (one) => one.kind in absences && 'seconds' in one && one.second + one.seconds > closesAt,
  );
  const isSilent = (time: number) =>
    ['missing', 'away'].includes(computer.market.findFeedFault(time) ?? '');
  /** Without its last prices, a bar leads to other levels. */
  const isCut = (entry: string) => {
    const last = Date.parse(entry.split(': ')[0]!) + barSeconds * 1000 - TICK_MS;
    return isSilent(last) && !isSilent(last - MAX_GAP_MS);
  };
  return [
    ...live
      .filter((signal) => isAlwaysThere && !tested.flat().includes(signal))
      .map((signal) => `Live alone signalled ${signal}.`),
    ...tested.flatMap(([entry = '', exit]) => {
      const index = live.indexOf(entry);
      // After an absence, they may hold different positions. Those that both have entered end alike.
      const isAwaited = isBackLate && index === live.length - 1;
      const isSame =
        index < 0 ? !isAlwaysThere : !exit || isAwaited || isCut(entry) || live[index + 1] === exit;
      return isSame
        ? []
        : [`The backtest has ${entry}, then ${exit}; live ${live.slice(index, index + 2).join()}.`];
    }),
  ];
}

const toSignals = ({ side, entryDate, exitDate, reason }: BacktestTrade) => [
  { action: `enter_${side}`, barDate: entryDate },
  // The last position of a backtest is closed without a signal.
  ...(reason === 'end_of_data' ? [] : [{ action: 'exit', barDate: exitDate }]),
];
