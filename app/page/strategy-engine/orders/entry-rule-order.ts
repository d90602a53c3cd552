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
import { isOrderOf } from './order-reference';
import { resolvePositionCash, sharesFor, toPositive } from './position-cash';
import { currentPriceOf, positionOf } from './position';

/** Returns null when the rule needs a price that isn't available. */
function resolvePrice(
  { priceReference, fixedPrice, percentOffset }: StrategyExitRule,
  currentPrice: number | null,
  basePrice: number | null,
): number | null {
  if (priceReference === 'fixed_price') return toFiniteNumberOrNull(fixedPrice);
  if (priceReference !== 'percent_from_entry') return currentPrice;
  if (basePrice === null || percentOffset == null) return null;
  return roundHalfAway(basePrice * (1 + percentOffset / 100));
}

/** A rule names its distance from the entry, or a price. */
function resolveExit(
  rule: StrategyExitRule | null | undefined,
  currentPrice: number | null,
  entryPrice: number | null,
): { percent: number | null; price: number | null } | null {
  if (!rule?.enabled) return null;
  return rule.priceReference === 'percent_from_entry'
    ? { percent: Math.abs(rule.percentOffset ?? 0), price: null }
    : { percent: null, price: resolvePrice(rule, currentPrice, entryPrice) };
}

/**
 * A position is opened only when there is none, and closed only when there is one. An earlier order
 * that may still open it counts like the position.
 */
function resolveSide(
  { side }: StrategyEntryRule,
  position: number,
  isEntryWaiting: boolean,
): OrderSide | null {
  if (side === 'close') {
    if (position === 0) return null;
    return position > 0 ? 'sell' : 'buy';
  }
  const isFlat = position === 0 && !isEntryWaiting;
  return isFlat && (side === 'buy' || side === 'sell') ? side : null;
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
  const wanted = toPositive(quantity);
  return wanted && side === 'close' ? Math.min(wanted, held) : wanted;
}

/** The order of the definition's structured rule; null when the rule asks for none now. */
export function entryRuleToOrderIntent(
  definition: ClientStrategyDefinition,
  context: StrategyContext,
  strategyId: string,
): StrategyOrderIntent | null {
  const { entry, takeProfit, stopLoss } = definition;
  if (!entry?.enabled) return null;
  const position = positionOf(context);
  const currentPrice = currentPriceOf(context);
  const isEntryWaiting = (context.openOrders ?? []).some(
    ({ role, orderRef }) => role === 'parent' && isOrderOf(strategyId, orderRef),
  );
  const side = resolveSide(entry, position, isEntryWaiting);
  const quantity = resolveQuantity(definition, position, currentPrice);
  const price = resolvePrice(entry, currentPrice, currentPrice);
  const orderType = entry.orderType ?? 'market';
  if (!side || !quantity || (orderType !== 'market' && !toPositive(price))) return null;

  const profit = resolveExit(takeProfit, currentPrice, price);
  const loss = resolveExit(stopLoss, currentPrice, price);
  return {
    symbol: context.symbol,
    side,
    intent: entry.side === 'close' ? 'exit' : 'entry',
    orderType,
    quantity,
    limitPrice: orderType === 'limit' ? price : null,
    stopPrice: orderType === 'stop' ? price : null,
    referencePrice: currentPrice,
    capturedPrice: currentPrice,
    includeOutsideRth: true,
    outsideRth: true,
    enableTakeProfit: profit !== null,
    takeProfit: profit && { enabled: true, percent: profit.percent, targetPrice: profit.price },
    enableStopLoss: loss !== null,
    // Without a limit the server leaves room beyond the trigger, so that the exit can fill.
    stopLoss: loss && { enabled: true, percent: loss.percent, triggerPrice: loss.price },
  };
}
