import type {
  ClientStrategyDefinition,
  StrategyEntryRule,
  StrategyExitRule,
} from '../../../shared/client-strategies';
import type { OrderSide } from '../../../shared/manual-orders';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { roundHalfAway } from '../indicators/rounding';
import { addExitRules } from './exit-rules';
import { isEntryPending } from './order-reference';
import { readOrderType, readSide } from './order-terms';
import { resolvePositionCash, sharesFor, toPositive } from './position-cash';
import { currentPriceOf, positionOf } from './position';

/** Returns null when the rule needs a price that isn't available. */
function resolvePrice(
  { priceReference, fixedPrice, percentOffset }: StrategyExitRule,
  currentPrice: number | null,
): number | null {
  if (priceReference === 'fixed_price') return toFiniteNumberOrNull(fixedPrice);
  if (priceReference !== 'percent_from_entry') return currentPrice;
  if (currentPrice === null || percentOffset == null) return null;
  return roundHalfAway(currentPrice * (1 + percentOffset / 100));
}

/**
 * Opens a position only if there is none, and closes one only if there is one. A pending entry
 * counts as a position.
 */
function resolveSide(
  { side }: StrategyEntryRule,
  position: number,
  isWaiting: boolean,
): OrderSide | null {
  if (side === 'close') {
    if (position === 0) return null;
    return position > 0 ? 'sell' : 'buy';
  }
  const isFlat = position === 0 && !isWaiting;
  return (isFlat && readSide(side)) || null;
}

function resolveQuantity(
  definition: ClientStrategyDefinition,
  position: number,
  price: number | null,
): number | null {
  const { side, quantityMode, quantity } = definition.entry ?? {};
  const held = Math.abs(position);
  if (quantityMode === 'position_size') {
    return side === 'close' ? held : sharesFor(resolvePositionCash(definition), price);
  }
  // A rule that only says to close means the whole position.
  const wanted = side === 'close' && quantity == null ? held : toPositive(quantity);
  return wanted && side === 'close' ? Math.min(wanted, held) : wanted;
}

/** Returns the order of the definition's entry rule, or null if it asks for none now. */
export function entryRuleToOrderIntent(
  definition: ClientStrategyDefinition,
  context: StrategyContext,
  strategyId: string,
): StrategyOrderIntent | null {
  const { entry } = definition;
  if (!entry?.enabled) return null;
  const position = positionOf(context);
  const currentPrice = currentPriceOf(context);
  const side = resolveSide(entry, position, isEntryPending(context, strategyId));
  const quantity = resolveQuantity(definition, position, currentPrice);
  const price = resolvePrice(entry, currentPrice);
  if (!side || quantity === null) return null;
  const orderType = readOrderType(entry.orderType) ?? 'market';
  if (orderType !== 'market' && !toPositive(price)) return null;

  const order = {
    symbol: context.symbol,
    side,
    intent: entry.side === 'close' ? 'exit' : 'entry',
    orderType,
    quantity,
    limitPrice: orderType === 'limit' ? price : null,
    stopPrice: orderType === 'stop' ? price : null,
    referencePrice: currentPrice,
    capturedPrice: currentPrice,
  };
  return addExitRules(order, definition);
}
