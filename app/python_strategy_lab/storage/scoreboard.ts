/** The realized P&L of a deployment. */
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { ClosedTradeEntry, StrategyPerformanceView } from '../../shared/python-strategies';
import { round } from '../numbers';
import type { ClosedTrade, StrategyPerformance } from '../types';
import { readStrategyRecord, writeStrategyFile } from './strategy-files';

const logger = createLogger('StrategyLab');

const PERFORMANCE_RECENT_MAX = 20;
const MAX_FILL_KEYS = 500;

const EMPTY_SCOREBOARD: Readonly<StrategyPerformance> = {
  trades: 0,
  wins: 0,
  losses: 0,
  totalPnl: 0,
  grossWin: 0,
  grossLoss: 0,
  peakEquity: 0,
  maxDrawdown: 0,
  firstTradeAt: null,
  lastTradeAt: null,
  recent: [],
  recordedBrokerFillKeys: [],
};

function readScoreboard(id: string): StrategyPerformance {
  const stored = readStrategyRecord<Partial<StrategyPerformance>>(id, 'performance.json');
  const board = { ...EMPTY_SCOREBOARD, ...stored };
  if (!Array.isArray(board.recent)) board.recent = [];
  if (!Array.isArray(board.recordedBrokerFillKeys)) board.recordedBrokerFillKeys = [];
  return board;
}

/** For changes that nothing retries: the scoreboard only monitors, and must not fail a tick. */
function tryChange(id: string, change: () => StrategyPerformance): StrategyPerformance | null {
  try {
    const board = change();
    writeStrategyFile(id, 'performance.json', board);
    return board;
  } catch (error) {
    logger.warn('Failed to change the scoreboard:', errorMessage(error, id));
    return null;
  }
}

function toEntry(trade: ClosedTrade, brokerFillKey: string | null): ClosedTradeEntry | null {
  const { entryPrice, exitPrice, quantity } = trade;
  if (entryPrice === null || exitPrice === null || quantity === null || quantity <= 0) return null;
  const side = trade.side === 'short' ? 'short' : 'long';
  const pnl = (side === 'short' ? entryPrice - exitPrice : exitPrice - entryPrice) * quantity;
  if (!Number.isFinite(pnl)) return null;
  return {
    side,
    entryPrice: round(entryPrice, 6),
    exitPrice: round(exitPrice, 6),
    quantity,
    pnl: round(pnl, 4),
    reason: trade.reason,
    entryDate: trade.entryDate,
    exitDate: trade.exitDate,
    source: brokerFillKey ? 'broker' : 'runner',
    signalId: trade.signalId ?? null,
    brokerFillKey,
    recordedAt: new Date().toISOString(),
  };
}

function addEntry(board: StrategyPerformance, entry: ClosedTradeEntry): StrategyPerformance {
  const { pnl, recordedAt } = entry;
  const totalPnl = round(board.totalPnl + pnl, 4);
  const peakEquity = Math.max(board.peakEquity, totalPnl);
  return {
    ...board,
    trades: board.trades + 1,
    wins: board.wins + Number(pnl > 0),
    losses: board.losses + Number(pnl < 0),
    totalPnl,
    grossWin: round(board.grossWin + Math.max(pnl, 0), 4),
    grossLoss: round(board.grossLoss + Math.min(pnl, 0), 4),
    peakEquity,
    maxDrawdown: round(Math.max(board.maxDrawdown, peakEquity - totalPnl), 4),
    firstTradeAt: board.firstTradeAt ?? recordedAt,
    lastTradeAt: recordedAt,
    recent: [...board.recent, entry].slice(-PERFORMANCE_RECENT_MAX),
  };
}

/** Records a round trip of the modelled position. Returns null when nothing was stored. */
export function recordClosedTrade(id: string, trade: ClosedTrade): StrategyPerformance | null {
  const entry = toEntry(trade, null);
  return entry && tryChange(id, () => addEntry(readScoreboard(id), entry));
}

/**
 * Records a broker exit unless its key is known; trade and key go into one write. Throws when that
 * fails, so that a later tick retries.
 */
export function recordBrokerClosedTradeOnce(
  id: string,
  fillKey: string,
  trade: ClosedTrade,
): StrategyPerformance | null {
  const stored = readScoreboard(id);
  const entry = toEntry(trade, fillKey);
  if (!fillKey || !entry || stored.recordedBrokerFillKeys.includes(fillKey)) return null;
  const recordedBrokerFillKeys = [...stored.recordedBrokerFillKeys, fillKey].slice(-MAX_FILL_KEYS);
  const board = { ...addEntry(stored, entry), recordedBrokerFillKeys };
  writeStrategyFile(id, 'performance.json', board);
  return board;
}

export function resetPerformance(id: string): void {
  tryChange(id, () => EMPTY_SCOREBOARD);
}

export function readPerformance(id: string): StrategyPerformanceView {
  const board = readScoreboard(id);
  const { trades, wins, losses, totalPnl, grossWin, grossLoss } = board;
  const average = (sum: number, count: number) => (count > 0 ? round(sum / count, 2) : 0);
  return {
    trades,
    wins,
    losses,
    winRate: wins + losses > 0 ? round((wins / (wins + losses)) * 100, 1) : 0,
    totalPnl: round(totalPnl, 2),
    avgPnl: average(totalPnl, trades),
    avgWin: average(grossWin, wins),
    avgLoss: average(grossLoss, losses),
    profitFactor: grossLoss < 0 ? round(grossWin / -grossLoss, 2) : null,
    maxDrawdown: round(board.maxDrawdown, 2),
    firstTradeAt: board.firstTradeAt,
    lastTradeAt: board.lastTradeAt,
    recent: [...board.recent].reverse(),
  };
}
