/** Compares what the product says and did with an own ledger of what the broker executed. */
import type { AccountSnapshot, DailyTradesSnapshot } from '../../../app/shared/broker-records';
import type { Computer } from '../day/computer';
import type { DayPlan } from '../day/plan';
import type { Market } from '../market/market';
import { checkAccount } from './check-account';
import { checkExits } from './check-exits';
import { checkOrders } from './check-orders';
import { checkSetTimes } from './check-set-times';
import { keepLedger, type Fill, type Ledger } from './ledger';

export const STARTING_CASH = 100_000;

/** What the judge knows when the day has come to rest. */
export interface Evidence {
  plan: DayPlan;
  startTime: number;
  now: number;
  market: Market;
  computer: Computer;
  fills: readonly Fill[];
  ledger: Ledger;
  account: AccountSnapshot;
  trades: DailyTradesSnapshot;
}

export type Check = (evidence: Evidence) => string[];

const checks: Check[] = [checkAccount, checkOrders, checkExits, checkSetTimes];

/** Returns a sentence for each fault. */
export async function judge(
  day: Pick<Evidence, 'plan' | 'startTime' | 'now' | 'market' | 'computer'>,
): Promise<string[]> {
  const fills = day.computer.simulation.listFills();
  const evidence = {
    ...day,
    fills,
    ledger: keepLedger(STARTING_CASH, fills),
    account: await day.computer.read<AccountSnapshot>('/api/positions'),
    trades: await day.computer.read<DailyTradesSnapshot>('/api/orders/daily-trades'),
  };
  return checks.flatMap((check) => check(evidence));
}
