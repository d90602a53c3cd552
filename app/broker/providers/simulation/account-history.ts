/**
 * The orders and fills of earlier days. They move from the account to a file that only grows, so
 * that saving the account takes as long after years as on its first day.
 */
import { appendFile } from 'node:fs/promises';
import path from 'node:path';
import { readTextFile } from '../../../platform/files';
import { addDays } from '../../../shared/calendar-dates';
import { parseJsonRecord } from '../../../shared/json';
import { isOpen } from './order-records';
import { dateOf, type SimulationState } from './state';

export type AccountHistory = Pick<SimulationState, 'epochId' | 'orders' | 'executions'>;

const fileIn = (folder: string) => path.join(folder, 'history.jsonl');

/**
 * Removes what ended before yesterday, in place, and returns it. An entry stays as long as one of
 * its exits is open. Yesterday stays, too: with a clock that is a few hours ahead, today's fills
 * would leave the account, and be missing in its daily P&L once the clock is right.
 */
export function takeHistory(state: SimulationState, today: string): AccountHistory {
  const yesterday = addDays(today, -1);
  const { epochId, orders, executions } = state;
  const openOrders = orders.filter(isOpen);
  const needed = new Set(openOrders.flatMap(({ orderId, parentId }) => [orderId, parentId]));
  const isOld = ({ orderId, updatedAt }: SimulationState['orders'][number]) =>
    !needed.has(orderId) && dateOf(updatedAt) < yesterday;
  const isOldFill = ({ execTime }: SimulationState['executions'][number]) =>
    dateOf(execTime) < yesterday;
  state.orders = orders.filter((order) => !isOld(order));
  state.executions = executions.filter((fill) => !isOldFill(fill));
  return { epochId, orders: orders.filter(isOld), executions: executions.filter(isOldFill) };
}

/** Adds a line. It begins with the line break, so that a cut-off line spoils no other. */
export async function appendHistory(folder: string, history: AccountHistory): Promise<void> {
  const line = `\n${JSON.stringify(history)}`;
  await appendFile(fileIn(folder), line, { mode: 0o600, flush: true });
}

/** Returns the fills of the epoch, oldest first. A crash may have left some of them in two lines. */
export async function readHistoryFills(
  folder: string,
  epochId: string,
): Promise<SimulationState['executions']> {
  const lines = ((await readTextFile(fileIn(folder))) ?? '').split('\n');
  const fills = lines
    .map((line) => parseJsonRecord(line) as AccountHistory | null)
    .filter((history) => history?.epochId === epochId)
    .flatMap((history) => history!.executions);
  return [...new Map(fills.map((fill) => [fill.execId, fill])).values()];
}
