/**
 * Positions and cash entered by hand. Fills no order, but leaves none larger than its position. Each
 * function validates a request, and returns what it does to the account.
 */
import { canonicalSymbol } from '../../../shared/symbols';
import type { Use } from './account-keeper';
import { takeSnapshot } from './account-snapshot';
import { createBaseline, noBaseline, type DailyBaseline } from './daily-baseline';
import {
  readCashUpdate,
  readPortfolioImport,
  readRemoval,
  type ImportedPosition,
} from './portfolio-requests';
import { fitExits } from './fit-exits';
import { getLastPrice, getPreviousClose, takeContextPrice } from './prices';
import {
  dateOf,
  type SimulationChange,
  type SimulationContext,
  type SimulationState,
} from './state';

/**
 * Replaces the symbol's position instead of adding to it. The order matters: the market price is
 * stored first, because the mark is read back from the state, and the exits are fitted last,
 * against the new position.
 */
function importPosition(
  state: SimulationState,
  { symbol, quantity, averageCost, marketPrice, ...imported }: ImportedPosition,
  time: string,
): void {
  const date = dateOf(time);
  const key = canonicalSymbol(symbol);
  // A previous close in the request takes precedence over the one already known.
  const previousClose = imported.previousClose ?? getPreviousClose(state, symbol, date);
  if (marketPrice !== null) {
    takeContextPrice(state, symbol, { price: marketPrice, previousClose }, time);
  }
  const present = state.positions[key];
  const mark = getLastPrice(state, symbol);
  // Later choices override earlier ones: the previous close, then the mark, then a baseline
  // already set today. With a mark of 30 and a close of 29 the baseline is 29, and without the
  // close it is 30. A close without a mark isn't used.
  let baseline: DailyBaseline = present?.dailyBaselineDate === date ? present : noBaseline;
  if (mark !== null) baseline = createBaseline(mark, date, 'import_mark');
  if (mark !== null && previousClose !== null)
    baseline = createBaseline(previousClose, date, 'previous_close');
  // Realized profit starts again at zero. The opening time is kept if the symbol was held, and is
  // otherwise unknown.
  state.positions[key] = {
    ...baseline,
    symbol,
    quantity,
    averageCost,
    realizedPnL: 0,
    openTime: present?.openTime ?? null,
    importedAt: time,
    importedPosition: true,
  };
  fitExits(state, symbol, present?.quantity ?? 0, time);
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
  // Callers must finish their change first, since the snapshot has to include it.
  state.startingCash = takeSnapshot(state, context).netLiquidation;
}

/**
 * Validates at once and returns the change to apply later, so an invalid request throws before any
 * state is involved.
 */
export function importPortfolio(payload: unknown): Use<object> {
  const { positions, cashBalance, source } = readPortfolioImport(payload);
  const symbols = positions.map(({ symbol }) => symbol);
  const positionCount = positions.length;
  return (state, context) => {
    if (cashBalance !== null) state.cash = cashBalance;
    for (const position of positions) importPosition(state, position, context.time);
    const change = { mode: 'upsert', source, symbols, positionCount, cashBalance } as const;
    note(state, context, 'IMPORT', { type: 'portfolio_import', ...change });
    return { importedCount: positionCount };
  };
}

export function removePositions(payload: unknown): Use<object> {
  const { symbols, source } = readRemoval(payload);
  return (state, context) => {
    // Both lists are made before the first deletion, because they depend on what is still held.
    const removedSymbols = symbols.filter((symbol) => state.positions[canonicalSymbol(symbol)]);
    const missingSymbols = symbols.filter((symbol) => !removedSymbols.includes(symbol));
    for (const symbol of removedSymbols) {
      const key = canonicalSymbol(symbol);
      // Read before the deletion, since `fitExits` needs the quantity held until now.
      const before = state.positions[key]!.quantity;
      delete state.positions[key];
      // The last price goes as well, so a later import without a price isn't valued at an old one.
      delete state.lastPrices[key];
      fitExits(state, symbol, before, context.time);
    }
    const outcome = { removedSymbols, missingSymbols };
    // Notes the request even if nothing was removed. `symbols` lists everything asked for, and the
    // outcome tells which of them were held.
    note(state, context, 'REMOVE', { type: 'portfolio_remove', source, symbols, ...outcome });
    return { ...outcome, removedCount: removedSymbols.length };
  };
}

/**
 * Replaces the balance and leaves positions and orders alone.
 */
export function setCashBalance(payload: unknown): Use<void> {
  const { cashBalance, source } = readCashUpdate(payload);
  return (state, context) => {
    state.cash = cashBalance;
    note(state, context, 'CASH', { type: 'cash_update', source, cashBalance });
  };
}
