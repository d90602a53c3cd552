/** Positions and cash entered by hand. Fills no order, but leaves none larger than its position. */
import { canonicalSymbol } from '../../../shared/symbols';
import { rebaseStartingCash } from './account-snapshot';
import { createBaseline, noBaseline, type DailyBaseline } from './daily-baseline';
import type { ImportedPosition, PortfolioImport } from './portfolio-requests';
import { fitExits } from './fit-exits';
import { getLastPrice, getPreviousClose } from './prices';
import { dateOf, type SimulationPosition, type SimulationState } from './state';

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
    state.lastPrices[key] = {
      price: marketPrice,
      previousClose,
      provider: 'watchlist_context',
      dataMode: 'context',
      updatedAt: time,
    };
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

const eventId = (time: string, kind: string): string => `EVT-${Date.parse(time)}-${kind}`;

export function importPortfolio(
  state: SimulationState,
  { positions, cashBalance, source }: PortfolioImport,
  time: string,
): void {
  if (cashBalance !== null) state.cash = cashBalance;
  state.events.push({
    id: eventId(time, 'IMPORT'),
    type: 'portfolio_import',
    timestamp: time,
    mode: 'upsert',
    source,
    symbols: positions.map(({ symbol }) => symbol),
    positionCount: positions.length,
    cashBalance,
  });
  for (const position of positions) {
    const before = state.positions[canonicalSymbol(position.symbol)]?.quantity ?? 0;
    importPosition(state, position, time);
    fitExits(state, position.symbol, before, time);
  }
  rebaseStartingCash(state);
}

/** Returns which of the symbols were held and which were not. */
export function removePositions(
  state: SimulationState,
  { symbols, source }: { symbols: string[]; source: string },
  time: string,
): { removedSymbols: string[]; missingSymbols: string[] } {
  const removedSymbols = symbols.filter((symbol) => state.positions[canonicalSymbol(symbol)]);
  const missingSymbols = symbols.filter((symbol) => !state.positions[canonicalSymbol(symbol)]);
  for (const symbol of removedSymbols) {
    const before = state.positions[canonicalSymbol(symbol)]!.quantity;
    delete state.positions[canonicalSymbol(symbol)];
    delete state.lastPrices[canonicalSymbol(symbol)];
    fitExits(state, symbol, before, time);
  }
  state.events.push({
    id: eventId(time, 'REMOVE'),
    type: 'portfolio_remove',
    timestamp: time,
    source,
    symbols,
    removedSymbols,
    missingSymbols,
  });
  rebaseStartingCash(state);
  return { removedSymbols, missingSymbols };
}

export function setCashBalance(
  state: SimulationState,
  { cashBalance, source }: { cashBalance: number; source: string },
  time: string,
): void {
  state.cash = cashBalance;
  state.events.push({
    id: eventId(time, 'CASH'),
    type: 'cash_update',
    timestamp: time,
    source,
    cashBalance,
  });
  rebaseStartingCash(state);
}
