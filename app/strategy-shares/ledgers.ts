/** `data/python_strategy_positions.json`: a ledger for each symbol of each account. */
import { DamagedFileError } from '../platform/files';
import { readLatestText, saveText } from '../platform/unsaved-files';
import { resolveRuntimeDataPath } from '../python-runtime';
import { parseJsonRecord } from '../shared/json';
import type { AccountReading } from '../shared/python-strategy-feeds';
import { toHoldingKey } from '../shared/python-strategy-signals';
import { toWholeShares } from './balance';
import { currentBalance, type Ledger } from './ledger';

export const POSITIONS_FILE = resolveRuntimeDataPath('data', 'python_strategy_positions.json');

/** By the keys that `toHoldingKey` makes. */
type Ledgers = Record<string, Ledger>;

/** Throws for a damaged file: no position may be forgotten for it. */
export function readLedgers(): Ledgers {
  const text = readLatestText(POSITIONS_FILE);
  if (text === null) return {};
  const ledgers = parseJsonRecord(text);
  if (!ledgers) throw new DamagedFileError(POSITIONS_FILE, 'no JSON object');
  return ledgers as Ledgers;
}

export function writeLedgers(ledgers: Ledgers): void {
  saveText(POSITIONS_FILE, JSON.stringify(ledgers));
}

/** Returns the key of the account's ledger for a symbol, or of its own. */
export const placeOf = ({ accountId, trades }: AccountReading, symbol = '') =>
  toHoldingKey({ broker: trades.broker, accountId }, symbol);

const MODEL = 'model of ';

export const modelAccountId = (strategyId: string | null) => MODEL + strategyId;

export const isModel = ({ accountId }: AccountReading) => accountId?.startsWith(MODEL) ?? false;

/** Where a strategy holds what it would have traded, while no broker is set up. */
export const modelPlaceOf = (strategyId: string | null, symbol: string) =>
  toHoldingKey({ broker: 'simulation', accountId: modelAccountId(strategyId) }, symbol);

/**
 * Returns the whole shares that a strategy's orders have opened and not closed, and in which account. Those
 * that it only would have traded don't count.
 */
export function findOpenShares(strategyId: string): { shares: number; accountId: string } {
  const held = Object.entries(readLedgers())
    .filter(([place]) => !place.startsWith(modelPlaceOf(strategyId, '')))
    .map(([place, ledger]) => {
      const { shares = 0 } = currentBalance(ledger).strategies[strategyId] ?? {};
      return { shares: toWholeShares(shares), accountId: place.split(' ')[1] ?? '' };
    });
  return held.find(({ shares }) => shares !== 0) ?? { shares: 0, accountId: '' };
}
