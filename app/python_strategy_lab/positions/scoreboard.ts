/** The realized P&L of a deployment. */
import type {
  ClosedTradeEntry,
  PythonStrategyMeta,
  StrategyPerformanceView,
} from '../../shared/python-strategies';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { groupBy } from '../../shared/group-by';
import { parseJsonRecord } from '../../shared/json';
import { round } from '../../shared/numbers';
import { listTrades, readLedgers, type ClosedTrade } from '../../strategy-shares';
import { readMeta } from '../storage/registry';
import { readStrategyFile, writeStrategyFile } from '../storage/strategy-files';

const logger = createLogger('StrategyLab');

const MAX_RECENT = 20;

/** What `performance.json` holds: the days before, as the ledgers keep the trades of one day. */
const EMPTY = {
  trades: 0,
  wins: 0,
  losses: 0,
  totalPnl: 0,
  grossWin: 0,
  /** Negative. */
  grossLoss: 0,
  peakEquity: 0,
  maxDrawdown: 0,
  isEstimated: false,
  firstTradeAt: null as string | null,
  lastTradeAt: null as string | null,
  /** Oldest first. */
  recent: [] as ClosedTradeEntry[],
};

type Scoreboard = Readonly<typeof EMPTY>;

function add(board: Scoreboard, entry: ClosedTradeEntry): Scoreboard {
  const { pnl, exitDate } = entry;
  const totalPnl = round(board.totalPnl + pnl, 4);
  const peakEquity = Math.max(board.peakEquity, totalPnl);
  return {
    trades: board.trades + 1,
    wins: board.wins + Number(pnl > 0),
    losses: board.losses + Number(pnl < 0),
    totalPnl,
    grossWin: round(board.grossWin + Math.max(pnl, 0), 4),
    grossLoss: round(board.grossLoss + Math.min(pnl, 0), 4),
    peakEquity,
    maxDrawdown: round(Math.max(board.maxDrawdown, peakEquity - totalPnl), 4),
    isEstimated: board.isEstimated || entry.isEstimated === true,
    firstTradeAt: board.firstTradeAt ?? exitDate,
    lastTradeAt: exitDate,
    recent: [...board.recent, entry].slice(-MAX_RECENT),
  };
}

/** Returns the stored scoreboard with those of the trades that it lacks. */
function addTrades({ id, deployment }: PythonStrategyMeta, trades: ClosedTrade[]): Scoreboard {
  const stored = parseJsonRecord(readStrategyFile(id, 'performance.json') ?? '');
  const activatedAt = deployment?.updatedAt ?? '';
  const opening = { ...EMPTY, ...stored } as Scoreboard;
  const isCurrent = (opening.lastTradeAt ?? '') > activatedAt;
  // Earlier versions stored a trade at once.
  const isComplete = isCurrent && stored && 'recordedBrokerFillKeys' in stored;
  const since = isComplete ? opening.lastTradeAt! : activatedAt;
  return trades
    .filter(({ strategyId, exitDate }) => strategyId === id && exitDate > since)
    .sort((first, next) => first.exitDate.localeCompare(next.exitDate))
    .reduce(add, isCurrent ? opening : EMPTY);
}

/** Stores trades that will not change any more. Returns those whose strategy has a locked or damaged file. */
export function storeTrades(trades: ClosedTrade[]): ClosedTrade[] {
  return [...groupBy(trades, ({ strategyId }) => strategyId)].flatMap(([id, own]) => {
    try {
      const strategy = readMeta(id);
      if (strategy) writeStrategyFile(id, 'performance.json', addTrades(strategy, own));
      return [];
    } catch (error) {
      logger.warn("Can't store the trades of", `${id}:`, errorMessage(error, 'no reason'));
      return own;
    }
  });
}

export function readPerformance(strategy: PythonStrategyMeta): StrategyPerformanceView {
  const board = addTrades(strategy, Object.values(readLedgers()).flatMap(listTrades));
  const { trades, wins, losses, totalPnl, grossWin, grossLoss } = board;
  const average = (sum: number, count: number) => (count > 0 ? round(sum / count, 2) : 0);
  return {
    ...board,
    winRate: wins + losses > 0 ? round((wins / (wins + losses)) * 100, 1) : 0,
    totalPnl: round(totalPnl, 2),
    avgPnl: average(totalPnl, trades),
    avgWin: average(grossWin, wins),
    avgLoss: average(grossLoss, losses),
    profitFactor: grossLoss < 0 ? round(grossWin / -grossLoss, 2) : null,
    maxDrawdown: round(board.maxDrawdown, 2),
    recent: [...board.recent].reverse(),
  };
}
