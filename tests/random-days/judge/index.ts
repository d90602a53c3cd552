/** Compares what the product says and did with an own ledger of what the broker executed. */
import type { AccountSnapshot, DailyTradesSnapshot } from '../../../app/shared/broker-records';
import { formatEtTimestamp } from '../../../app/shared/market-time';
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import type { Computer } from '../day/computer';
import type { DayPlan } from '../day/plan';
import { TICK_MS, type Market } from '../market/market';
import type { DayClock } from '../world/clock';
import { startOf } from '../day/times';
import { STARTING_CASH, type AccountId, type PlacedOrder } from '../brokers/broker';
import { checkAbsences } from './check-absences';
import { checkAlerts } from './check-alerts';
import { checkClicks } from './check-clicks';
import { checkDuties } from './check-duties';
import { checkEntryDays } from './check-entry-days';
import { checkExits } from './check-exits';
import { checkFigures } from './check-figures';
import { checkEarnings, checkLimits } from './check-limits';
import { checkMemory } from './check-memory';
import { checkMovedStops } from './check-moved-stops';
import { checkOpenOrders } from './check-open-orders';
import { checkOrders } from './check-orders';
import { checkOwners } from './check-owners';
import { checkRefusals } from './check-refusals';
import { checkSales } from './check-sales';
import { checkSimulatedFills } from './check-simulated-fills';
import { checkStops } from './check-stops';
import { checkBacktest } from '../lab/check-backtest';
import { checkOtherAccounts } from '../lab/check-other-accounts';
import { checkScoreboards, checkStrategies } from '../lab/check-strategies';
import { describePrices } from './prices';
import { ACCOUNT_CHANGE_MS } from './references';
import { keepLedger, type EnteredPosition, type Fill, type Ledger } from './ledger';
import { listStrategyOrders, type StrategyOrder } from './strategy-orders';

/** What the judge knows when the day has come to rest. */
export interface Evidence {
  plan: DayPlan;
  startTime: number;
  market: Market;
  clock: DayClock;
  computer: Computer;
  /** The broker's own. */
  orders: readonly PlacedOrder[];
  /** Those of client strategies, oldest first. */
  sent: readonly StrategyOrder[];
  fills: readonly Fill[];
  entered: readonly EnteredPosition[];
  ledger: Ledger;
  account: AccountSnapshot;
  trades: DailyTradesSnapshot;
  /** Those of Python strategies. */
  signals: StrategySignal[];
}

/** Longer than windows need to learn of a fill. */
const QUIET_MS = 15_000;

export type Check = (evidence: Evidence) => string[];

const checks: Check[] = [
  checkFigures,
  checkOpenOrders,
  checkOrders,
  checkOwners,
  checkClicks,
  checkExits,
  checkStops,
  checkSales,
  checkMovedStops,
  checkEntryDays,
  checkSimulatedFills,
  checkAbsences,
  checkLimits,
  checkEarnings,
  checkRefusals,
  checkDuties,
  checkMemory,
  checkAlerts,
];

function describeFill({ time, side, quantity, symbol, price, orderRef }: Fill): string {
  return `  ${formatEtTimestamp(time)}: ${side} ${quantity} ${symbol} at ${price} (${orderRef})`;
}

function describeOrder(order: PlacedOrder): string {
  const { id, side, filled, quantity, symbol, isOpen, isRefused } = order;
  const state = isOpen ? 'open' : isRefused ? 'refused' : 'ended';
  return `  ${id}: ${side} ${filled}/${quantity} ${symbol} at ${describePrices(order)}, ${state}`;
}

/** Reads at one moment: nothing has traded for a while, and everybody knows the latest prices. */
async function readInPeace<Reading>(
  { broker, clock }: Computer,
  read: () => Promise<Reading>,
): Promise<Reading> {
  const describe = () =>
    [broker.listFills().length, ...broker.listOrders().map(({ id, isOpen }) => id + isOpen)].join();
  for (;;) {
    const before = describe();
    await clock.wait(QUIET_MS + TICK_MS - (clock.now % TICK_MS));
    const reading = await read();
    if (describe() === before) return reading;
  }
}

/** Returns a line for each fault, followed by what was traded. */
async function judgeAccount(computer: Computer, account: AccountId): Promise<string[]> {
  const { clock, market, broker, ask } = computer;
  const reading = await readInPeace(computer, async () => ({
    account: await ask<AccountSnapshot>('/api/positions'),
    trades: await ask<DailyTradesSnapshot>('/api/orders/daily-trades'),
    fills: broker.listFills(),
    orders: broker.listOrders(),
    signals: await computer.lab.listSignals(),
  }));
  computer.look();
  const plan = { ...computer.plan, account };
  const { fills } = reading;
  const entered = broker.changes.list;
  const ledger = keepLedger(STARTING_CASH, fills, entered);
  const day = { plan, startTime: startOf(plan, 0), clock, market, computer };
  const sent = listStrategyOrders({ ...day, ...reading });
  const evidence = { ...day, ...reading, sent, entered, ledger };
  const faults = (account === 'none' ? [checkDuties, checkAlerts] : checks).flatMap((check) =>
    check(evidence),
  );
  if (faults.length === 0) return [];
  return [
    // Some last for several minutes.
    ...new Set(faults),
    `Traded at ${account}:`,
    ...fills.map(describeFill),
    'Orders:',
    ...reading.orders.map(describeOrder),
  ];
}

/** The user looks at each account that was active in the course of the day. */
async function visitAccounts(
  computer: Computer,
  check: (account: AccountId) => Promise<string[]>,
): Promise<string[]> {
  const accounts = computer.listChosen();
  const faults: string[] = [];
  for (const account of accounts) {
    if (accounts.length > 1) {
      await computer.chooseAccount(account);
      await computer.clock.wait(ACCOUNT_CHANGE_MS);
    }
    faults.push(...(await check(account)));
  }
  return faults;
}

export async function judge(computer: Computer): Promise<string[]> {
  const { plan } = computer;
  if (plan.strategies.length > 0)
    return visitAccounts(computer, (account) => judgeAccount(computer, account));
  // Only Python strategies have traded.
  if (plan.account === 'none') return checkBacktest(computer);
  const readStrategies = () => readInPeace(computer, () => checkStrategies(computer));
  return [
    ...(await checkOtherAccounts(computer)),
    ...(await visitAccounts(computer, readStrategies)),
    ...(await readInPeace(computer, () => checkScoreboards(computer))),
  ];
}
