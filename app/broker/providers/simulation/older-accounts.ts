import { canonicalSymbol } from '../../../shared/symbols';
import { noBaseline } from './daily-baseline';
import { tradePosition } from './position-trades';
import { dateOf, type SimulationState } from './state';

const positionDefaults = { ...noBaseline, realizedPnL: 0 };
const executionDefaults = { dailyRealizedPnL: 0 };
const importDefaults = { symbols: [] };

/** Updates an account that an older version of the app has stored, in place. */
export function updateOlderAccount(state: SimulationState): SimulationState {
  const { positions, lastPrices, updatedAt } = state;
  const savedOn = dateOf(updatedAt);
  state.executions = state.executions.map((fill) => ({ ...executionDefaults, ...fill }));
  state.events = state.events.map((event) =>
    event.type === 'portfolio_import' ? { ...importDefaults, ...event } : event,
  );

  state.positions = {};
  for (const stored of Object.values(positions)) {
    const position = { ...positionDefaults, ...stored };
    // The day used to begin at midnight UTC. A baseline set in the evening would last for two days.
    if ((position.dailyBaselineDate ?? '') > savedOn) position.dailyBaselineDate = savedOn;
    const key = canonicalSymbol(position.symbol);
    // A share class may have two positions, under two spellings.
    const other = state.positions[key];
    const { quantity, averageCost: price } = position;
    const trade = { quantity, price, time: updatedAt };
    const merged = other ? tradePosition(other, trade).position : position;
    if (merged) state.positions[key] = merged;
    else delete state.positions[key];
  }

  state.lastPrices = {};
  for (const [symbol, last] of Object.entries(lastPrices)) {
    // The cost of an imported position used to be stored as its price.
    if (last.provider === 'portfolio_import' || last.dataMode === 'imported') continue;
    const key = canonicalSymbol(symbol);
    const { prevClose = null } = last as { prevClose?: number | null };
    const priceDefaults = { previousClose: prevClose };
    if (last.updatedAt > (state.lastPrices[key]?.updatedAt ?? ''))
      state.lastPrices[key] = { ...priceDefaults, ...last };
  }
  return state;
}
