/*
 * Tells the user what the strategy's entry would do before anything is sent. The generator yields
 * a preview if the entry has a summary and a warning if not, then notes when the structured entry
 * is switched off. None of these findings blocks.
 */
import type { ClientStrategyDefinition } from '../../../shared/client-strategies';
import { resolvePositionCash, sharesFor } from '../orders/position-cash';
import { moneyText } from '../money-text';
import { info, warning, type CheckList, type SafetyInput } from './checks';

const verbs = { buy: 'Buy', sell: 'Sell', close: 'Close' };

function previewEntry(
  definition: ClientStrategyDefinition,
  { strategy, context }: SafetyInput,
): string {
  const { side = 'close', orderType, quantityMode, summary = '' } = definition.entry ?? {};
  // Other quantity modes show the summary as written; only position_size gets a text built from
  // cash and price.
  if (quantityMode !== 'position_size') return summary;
  const cash = resolvePositionCash(definition);
  const symbol = context?.symbol || strategy.symbols?.[0] || 'the symbol';
  // A close has no estimate, since its size doesn't follow from the position cash. A null size
  // drops its sentence through the filter below.
  const size = side === 'close' ? null : sharesFor(cash, context?.price ?? null);
  return [
    `${verbs[side] ?? 'Close'} ${symbol} with ${moneyText(cash)} position cash.`,
    size && `Estimated size: ${size.toLocaleString()} ${size === 1 ? 'share' : 'shares'}.`,
    orderType && `Order type: ${orderType.toUpperCase()}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

export const orderChecks: CheckList = function* (input) {
  const { definition } = input.strategy;
  if (definition?.entry?.summary) {
    yield info('orders-entry-preview', 'Entry preview', previewEntry(definition, input));
  } else {
    yield warning(
      'orders-entry-preview-missing',
      'Entry preview is missing',
      'The order that may be sent is not clearly summarized in the strategy definition.',
      'Add an entry summary or inspect generated actions in Manual mode.',
    );
  }
  // A definition without an entry gets this note on top of the warning above.
  if (definition && !definition.entry?.enabled) {
    yield info(
      'orders-builder-disabled',
      'Order builder is opt-in',
      'The structured entry toggle is off. LIVE orders may still come from explicit strategy code actions.',
      'Run Manual mode first to inspect the exact order payload.',
    );
  }
};
