/** Positions and cash entered by hand. Fills no order, but leaves none larger than its position. */
import { canonicalSymbol } from '../../../shared/symbols';
import { computeEquity } from './account-snapshot';
import { createBaseline, noBaseline, type DailyBaseline } from './daily-baseline';
import { roundMoney } from './figures';
import type { ImportedPosition, PortfolioImport } from './portfolio-requests';
import { fitExits } from './fit-exits';
import { getLastPrice, getPreviousClose, takeContextPrice } from './prices';
import {
  dateOf,
  type SimulationChange,
  type SimulationPosition,
  type SimulationState,
} from './state';

function chooseBaseline(
  present: SimulationPosition | undefined,
  prices: { mark: number | null; previousClose: number | null },
  date: string,
): DailyBaseline {
  const { mark, previousClose } = prices;
  if (mark !== null) {
    return previousClose === null
      ? createBaseline(mark, date, 'import_mark')
      : createBaseline(previousClose, date, 'previous_close');
  }
  if (present?.dailyBaselineDate !== date) return noBaseline;
  const { dailyBaselinePrice, dailyBaselineDate, dailyBaselineSource } = present;
  return { dailyBaselinePrice, dailyBaselineDate, dailyBaselineSource };
}

function importPosition(
  state: SimulationState,
  { symbol, quantity, averageCost, marketPrice, ...imported }: ImportedPosition,
  time: string,
): void {
  const date = dateOf(time);
  const key = canonicalSymbol(symbol);
  const previousClose = imported.previousClose ?? getPreviousClose(state, symbol, date);
  if (marketPrice !== null) {
    takeContextPrice(state, symbol, { price: marketPrice, previousClose }, time);
  }
  const present = state.positions[key];
  const mark = getLastPrice(state, symbol);
  state.positions[key] = {
    ...chooseBaseline(present, { mark, previousClose }, date),
    symbol,
    quantity,
    averageCost,
    realizedPnL: 0,
    openTime: present?.openTime ?? null,
    importedAt: time,
    importedPosition: true,
  };
}

/** Notes a change by hand, which counts as neither profit nor loss. */
function note(state: SimulationState, time: string, kind: string, change: SimulationChange): void {
  state.events.push({ id: `EVT-${Date.parse(time)}-${kind}`, timestamp: time, ...change });
  state.startingCash = roundMoney(computeEquity(state));
}

export function importPortfolio(
  state: SimulationState,
  { positions, cashBalance, source }: PortfolioImport,
  time: string,
): void {
  if (cashBalance !== null) state.cash = cashBalance;
  for (const position of positions) {
    const before = state.positions[canonicalSymbol(position.symbol)]?.quantity ?? 0;
    importPosition(state, position, time);
    fitExits(state, position.symbol, before, time);
  }
  note(state, time, 'IMPORT', {
    type: 'portfolio_import',
    mode: 'upsert',
    source,
    symbols: positions.map(({ symbol }) => symbol),
    positionCount: positions.length,
    cashBalance,
  });
}

/** Returns which of the symbols were held and which were not. */
export function removePositions(
  state: SimulationState,
  { symbols, source }: { symbols: string[]; source: string },
  time: string,
): { removedSymbols: string[]; missingSymbols: string[] } {
  const removedSymbols = symbols.filter((symbol) => state.positions[canonicalSymbol(symbol)]);
  const missingSymbols = symbols.filter((symbol) => !removedSymbols.includes(symbol));
  for (const symbol of removedSymbols) {
    const key = canonicalSymbol(symbol);
    const before = state.positions[key]!.quantity;
    delete state.positions[key];
    delete state.lastPrices[key];
    fitExits(state, symbol, before, time);
  }
  const outcome = { removedSymbols, missingSymbols };
  note(state, time, 'REMOVE', { type: 'portfolio_remove', source, symbols, ...outcome });
  return outcome;
}

export function setCashBalance(
  state: SimulationState,
  { cashBalance, source }: { cashBalance: number; source: string },
  time: string,
): void {
  state.cash = cashBalance;
  note(state, time, 'CASH', { type: 'cash_update', source, cashBalance });
}
