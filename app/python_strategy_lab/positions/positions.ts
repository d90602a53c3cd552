/** What each strategy holds. The runner, the scoreboard and the exits all ask here. */
import type { BrokerExecution } from '../../shared/broker-records';
import { etDateOf, etToInstant } from '../../shared/market-time';
import { toHoldingKey, type StrategySignal } from '../../shared/python-strategy-signals';
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { canonicalSymbol, isSameSymbol } from '../../shared/symbols';
import type { AccountReading, StrategyFeeds } from '../../shared/python-strategy-feeds';
import { appendActivity } from '../storage/activity-log';
import { listDeployments } from '../storage/deployments';
import { readMeta } from '../storage/registry';
import { listSignals } from '../storage/signals';
import type { RunnerPosition } from '../types';
import { sumFills, toWholeShares, type Balance, type OrderFill } from './balance';
import { currentBalance, followAccount, listTrades, openLedger, type Ledger } from './ledger';
import { modelAccountId, readLedgers, writeLedgers } from './ledgers';
import { readSymbol } from './reading';
import { storeTrades } from './scoreboard';

export const FLAT: Readonly<RunnerPosition> = {
  side: 'flat',
  quantity: 0,
  entry_price: null,
  stop_loss: null,
  take_profit: null,
  entry_date: null,
  bars_held: 0,
};

/** Returns the whole shares that count as the strategy's; negative for a short position. */
function countShares(id: string, symbol: string, { strategies, user }: Balance): number {
  const active = listDeployments().filter((one) => isSameSymbol(one.symbol ?? '', symbol));
  // Older shares are of a deleted strategy that had the same id.
  const isOwn = (strategies[id]?.openedAt ?? '') >= (readMeta(id)?.createdAt ?? '');
  const own = isOwn ? (strategies[id]?.shares ?? 0) : 0;
  const free = Object.entries(strategies)
    .filter(([other]) => (other === id ? !isOwn : !active.some((one) => one.id === other)))
    .reduce((total, [, { shares }]) => total + shares, user);
  // Of several that take over what nobody else holds, the first one that was activated does.
  const [heir = readMeta(id)] = active
    .filter(({ deployment }) => !deployment.ignoreOpenPosition)
    .sort((first, next) => first.deployment.updatedAt.localeCompare(next.deployment.updatedAt));
  const takesOver = heir?.id === id && heir.deployment?.ignoreOpenPosition !== true;
  return toWholeShares(takesOver && own * free >= 0 ? own + free : own);
}

function toPosition(id: string, symbol: string, ledger: Ledger): RunnerPosition {
  const balance = currentBalance(ledger);
  const shares = countShares(id, symbol, balance);
  if (shares === 0) return FLAT;
  const side = shares > 0 ? 'long' : 'short';
  const own = balance.strategies[id];
  const signalId = own?.signalId ?? null;
  let position = ledger.positions[id];
  if (position?.side !== side || position.entry_signal_id !== signalId) {
    const signal = listSignals().find((one) => one.id === signalId);
    position = {
      ...FLAT,
      stop_loss: signal?.stopLoss ?? null,
      take_profit: signal?.takeProfit ?? null,
      entry_date: signal?.barDate ?? null,
      entry_signal_id: signalId,
    };
  }
  const ownPrice = own && toWholeShares(own.shares) === shares ? own.price : null;
  const entry_price = ownPrice ?? ledger.averageCost;
  return { ...position, side, quantity: Math.abs(shares), entry_price };
}

const placeOf = (symbol: string, { accountId, trades }: AccountReading) =>
  toHoldingKey({ broker: trades.broker, accountId }, symbol);

/** Follows the account's shares in one symbol, without storing anything. */
function follow(symbol: string, account: AccountReading, earlierFills?: BrokerExecution[]) {
  const reading = readSymbol(symbol, account, earlierFills);
  const known = readLedgers()[placeOf(symbol, account)];
  const before = known ?? openLedger(reading.date, reading.shares - sumFills(reading.fills));
  return { reading, before, ledger: followAccount(before, reading) };
}

/** What a strategy holds in one symbol of one account. */
export interface Holding {
  position: RunnerPosition;
  /** Still open at the broker, as a limit order can be after its signal has expired. */
  openOrders: OrderFill[];
}

export function readHolding(id: string, place: string | null): Holding {
  const ledger = place === null ? undefined : readLedgers()[place];
  return {
    position: ledger?.positions[id] ?? FLAT,
    openOrders: ledger?.resting.filter(({ cause }) => cause?.strategyId === id) ?? [],
  };
}

/** Lists the fills since the last day on which somebody has followed the account, unless it is today. */
export async function listMissedFills(
  { symbol }: PythonStrategyMeta,
  account: AccountReading,
  getFills?: StrategyFeeds['getFills'],
): Promise<BrokerExecution[] | undefined> {
  const date = readLedgers()[placeOf(symbol ?? '', account)]?.date;
  if (!date || date === etDateOf(Date.now())) return undefined;
  const since = etToInstant(date)!;
  const fills = await getFills?.(since).catch(() => undefined);
  // IB repeats what was found out later about the days before, which the ledger has explained already.
  return fills?.filter(({ execTime }) => Date.parse(execTime) >= since);
}

/** Stores what the account says of a strategy's symbol, and returns the key of its ledger. */
export function followBroker(
  { id, symbol }: PythonStrategyMeta,
  account: AccountReading,
  earlierFills?: BrokerExecution[],
): string {
  const place = placeOf(symbol ?? '', account);
  const { before, ledger } = follow(symbol ?? '', account, earlierFills);
  const positions = { ...ledger.positions, [id]: toPosition(id, symbol ?? '', ledger) };
  const write = (trades: Ledger['trades']) =>
    writeLedgers({ ...readLedgers(), [place]: { ...ledger, positions, trades } });
  // The ledger keeps them until they are on the scoreboard: either file may be locked.
  write(ledger.trades);
  if (ledger.trades.length > 0) {
    storeTrades(ledger.trades);
    write([]);
  }
  // Without a broker, the signal's own line tells of its fill.
  if (account.accountId === modelAccountId(id)) return place;
  const known = new Set(listTrades(before).map((trade) => JSON.stringify(trade)));
  for (const trade of listTrades(ledger)) {
    if (known.has(JSON.stringify(trade))) continue;
    const { strategyId, reason, side, quantity, exitPrice, isEstimated } = trade;
    const line = `broker fill recorded — ${reason} ${side} ${quantity} @ ${exitPrice}`;
    appendActivity(strategyId, isEstimated ? `${line} (estimated)` : line);
  }
  return place;
}

/** Changes what the strategy itself decides about its position: its levels, and how long it is held. */
export function changePosition(id: string, place: string, changes: Partial<RunnerPosition>): void {
  const ledgers = readLedgers();
  const ledger = ledgers[place];
  const position = ledger?.positions[id];
  if (!ledger || !position) return;
  const positions = { ...ledger.positions, [id]: { ...position, ...changes } };
  writeLedgers({ ...ledgers, [place]: { ...ledger, positions } });
}

/**
 * Returns what each strategy's orders have opened and not closed, where the account holds or trades anything.
 * The shares of a deleted one are the user's: nobody else closes them.
 */
export function listStrategyShares(account: AccountReading) {
  const { positions, trades } = account;
  const current = [...positions, ...trades.openOrders].map(({ symbol }) => canonicalSymbol(symbol));
  const ofStrategies = listSignals().map(({ symbol }) => canonicalSymbol(symbol ?? ''));
  const symbols = new Set(current.filter((symbol) => ofStrategies.includes(symbol)));
  const isDeleted = ([id, { openedAt }]: [string, { openedAt: string }]) => {
    const meta = readMeta(id);
    return !meta || openedAt < meta.createdAt;
  };
  return [...symbols].flatMap((symbol) =>
    Object.entries(currentBalance(follow(symbol, account).ledger).strategies)
      .filter((one) => !isDeleted(one))
      .map(([, { shares }]) => ({ symbol, shares: toWholeShares(shares) })),
  );
}

/** Returns how many shares an exit signal may still close; none if they are in another account. */
export function countClosableShares(
  { strategyId, symbol, side, quantity, createdAt, heldIn }: StrategySignal,
  account: AccountReading,
): number {
  if (!strategyId || (heldIn && heldIn !== placeOf(symbol ?? '', account))) return 0;
  const { ledger, reading } = follow(symbol ?? '', account);
  const direction = side === 'sell' ? 1 : -1;
  const balance = currentBalance(ledger);
  const own = direction * countShares(strategyId, symbol ?? '', balance);
  // Shares that others hold in the opposite direction hide the strategy's.
  const hidden = [balance.user, ...Object.values(balance.strategies).map(({ shares }) => shares)]
    .map((shares) => Math.max(0, -direction * shares))
    .reduce((total, shares) => total + shares, 0);
  const closed = sumFills(
    ledger.fills.filter(
      ({ cause, time }) => cause?.strategyId === strategyId && !cause.isEntry && time > createdAt,
    ),
  );
  const left = (quantity ?? Infinity) - Math.abs(closed);
  return Math.max(0, Math.min(own, direction * reading.shares + hidden, left));
}
