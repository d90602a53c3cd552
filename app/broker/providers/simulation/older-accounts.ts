import { noBaseline } from './daily-baseline';
import type { SimulationState } from './state';

const positionDefaults = { ...noBaseline, realizedPnL: 0 };
const executionDefaults = { dailyRealizedPnL: 0 };
const importDefaults = { symbols: [] };

/** Adds the fields that accounts stored by older versions of the app lack, in place. */
export function addMissingFields(state: SimulationState): SimulationState {
  const { positions, lastPrices } = state;
  for (const [symbol, position] of Object.entries(positions)) {
    positions[symbol] = { ...positionDefaults, ...position };
  }
  state.executions = state.executions.map((fill) => ({ ...executionDefaults, ...fill }));
  state.events = state.events.map((event) =>
    event.type === 'portfolio_import' ? { ...importDefaults, ...event } : event,
  );
  for (const [symbol, last] of Object.entries(lastPrices)) {
    const { prevClose = null } = last as { prevClose?: number | null };
    const priceDefaults = { previousClose: prevClose };
    // The cost of an imported position used to be stored as its price.
    if (last.provider === 'portfolio_import' || last.dataMode === 'imported')
      delete lastPrices[symbol];
    else lastPrices[symbol] = { ...priceDefaults, ...last };
  }
  return state;
}
