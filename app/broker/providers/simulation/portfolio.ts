/** Positions and cash entered by hand. Fills no order, but leaves none larger than its position. */
import { canonicalSymbol } from '../../../shared/symbols';
import { takeSnapshot } from './account-snapshot';
import { createBaseline, noBaseline, type DailyBaseline } from './daily-baseline';
import type { ImportedPosition, PortfolioImport } from './portfolio-requests';
import { fitExits } from './fit-exits';
import { getLastPrice, getPreviousClose, takeContextPrice } from './prices';
import {
  dateOf,
  type SimulationChange,
  type SimulationContext,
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
  return present?.dailyBaselineDate === date ? present : noBaseline;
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
function note(
  state: SimulationState,
  context: SimulationContext,
  kind: string,
  change: SimulationChange,
): void {
  const { time } = context;
  state.events.push({ id: `EVT-${Date.parse(time)}-${kind}`, timestamp: time, ...change });
  state.startingCash = takeSnapshot(state, context).netLiquidation;
}

export function importPortfolio(
  state: SimulationState,
  { positions, cashBalance, source }: PortfolioImport,
  context: SimulationContext,
): void {
  if (cashBalance !== null) state.cash = cashBalance;
  for (const position of positions) {
    const before = state.positions[canonicalSymbol(position.symbol)]?.quantity ?? 0;
    importPosition(state, position, context.time);
    fitExits(state, position.symbol, before, context.time);
  }
  note(state, context, 'IMPORT', {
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
  context: SimulationContext,
): { removedSymbols: string[]; missingSymbols: string[] } {
  const removedSymbols = symbols.filter((symbol) => state.positions[canonicalSymbol(symbol)]);
  const missingSymbols = symbols.filter((symbol) => !removedSymbols.includes(symbol));
  for (const symbol of removedSymbols) {
    const key = canonicalSymbol(symbol);
    const before = state.positions[key]!.quantity;
    delete state.positions[key];
    delete state.lastPrices[key];
    fitExits(state, symbol, before, context.time);
  }
  const outcome = { removedSymbols, missingSymbols };
  note(state, context, 'REMOVE', { type: 'portfolio_remove', source, symbols, ...outcome });
  return outcome;
}

export function setCashBalance(
  state: SimulationState,
  { cashBalance, source }: { cashBalance: number; source: string },
  context: SimulationContext,
): void {
  state.cash = cashBalance;
  note(state, context, 'CASH', { type: 'cash_update', source, cashBalance });
}
