import { InvalidInputError } from '../../../shared/errors';
import { codedText } from '../../../shared/coded-texts';
import { canonicalSymbol } from '../../../shared/symbols';
import { takeSnapshot } from './account-snapshot';
import { roundMoney } from './figures';
import type { SimulationContext, SimulationOrder, SimulationState } from './state';

/**
 * Checks an order that opens a position against the account's full buying power. Other open orders
 * reserve nothing.
 */
export function assertBuyingPower(
  state: SimulationState,
  { symbol, side, quantity }: Pick<SimulationOrder, 'symbol' | 'side' | 'quantity'>,
  price: number,
  context: SimulationContext,
): void {
  const held = state.positions[canonicalSymbol(symbol)]?.quantity ?? 0;
  const closable = Math.max(0, side === 'buy' ? -held : held);
  const opened = Math.max(0, quantity - closable);
  if (opened === 0) return;
  const cost = opened * price + roundMoney(opened * context.settings.commissionPerShare);
  if (cost > takeSnapshot(state, context).buyingPower) {
    throw new InvalidInputError(codedText('SIMULATION_BUYING_POWER', { quantity, symbol }));
  }
}
