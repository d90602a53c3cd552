/** Compares what the product says and did with an own ledger of what the broker executed. */
import type { AccountSnapshot, DailyTradesSnapshot } from '../../../app/shared/broker-records';
import { formatEtTimestamp } from '../../../app/shared/market-time';
import type { Computer } from '../day/computer';
import { SYMBOLS, type DayPlan } from '../day/plan';
import type { Market } from '../market/market';
import type { DayClock } from '../world/clock';
import { STARTING_CASH } from '../brokers/broker';
import { checkAccount } from './check-account';
import { checkClicks } from './check-clicks';
import { checkExits } from './check-exits';
import { checkLimits } from './check-limits';
import { checkOrders } from './check-orders';
import { checkSetTimes } from './check-set-times';
import { keepLedger, type Fill, type Ledger } from './ledger';

/** What the judge knows when the day has come to rest. */
export interface Evidence {
  plan: DayPlan;
  startTime: number;
  market: Market;
  clock: DayClock;
  computer: Computer;
  fills: readonly Fill[];
  ledger: Ledger;
  account: AccountSnapshot;
  trades: DailyTradesSnapshot;
}

/** Longer than windows need to learn of a fill. */
const QUIET_MS = 15_000;

export type Check = (evidence: Evidence) => string[];

const checks: Check[] = [
  checkAccount,
  checkOrders,
  checkClicks,
  checkExits,
  checkLimits,
  checkSetTimes,
];

function describeFill({ time, side, quantity, symbol, price, orderRef }: Fill): string {
  return `  ${formatEtTimestamp(time)}: ${side} ${quantity} ${symbol} at ${price} (${orderRef})`;
}

/** The account and its fills at one moment. Nothing has traded for a while, and no price changes. */
async function readAccount({ broker, wait, read }: Computer) {
  const describeMarket = () => SYMBOLS.map(broker.findPrice).join();
  for (;;) {
    const count = broker.listFills().length;
    await wait(QUIET_MS);
    const isQuiet = broker.listFills().length === count;
    const prices = describeMarket();
    const account = await read<AccountSnapshot>('/api/positions');
    const trades = await read<DailyTradesSnapshot>('/api/orders/daily-trades');
    const fills = broker.listFills();
    if (isQuiet && fills.length === count && prices === describeMarket())
      return { account, trades, fills };
  }
}

/** Returns a line for each fault, followed by what was traded. */
export async function judge(
  day: Pick<Evidence, 'plan' | 'startTime' | 'market' | 'computer' | 'clock'>,
): Promise<string[]> {
  const reading = await readAccount(day.computer);
  const { fills } = reading;
  const evidence = { ...day, ...reading, ledger: keepLedger(STARTING_CASH, fills) };
  const faults = checks.flatMap((check) => check(evidence));
  return faults.length === 0 ? [] : [...faults, 'Traded:', ...fills.map(describeFill)];
}
