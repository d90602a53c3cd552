import type {
  ClientStrategyDefinition,
  ClientStrategyDocument,
} from '../../../shared/client-strategies';
import type {
  ManualOrderRequest,
  OrderSide,
  StopLossRequest,
  TakeProfitRequest,
} from '../../../shared/manual-orders';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { StrategyAction, StrategySignalDirection } from '../../../shared/strategy-evaluations';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { isSameSymbol, normalizeSymbol } from '../../../shared/symbols';
import { isRecord, readText } from '../../../shared/value-readers';
import { describesExit } from './exit-words';
import { isEntryPending } from './order-reference';
import { orderAmounts, readOrderType, readSide } from './order-words';
import { resolvePositionCash, sharesFor, toPositive } from './position-cash';
import { currentPriceOf, isAgainstPosition, isOfOtherStrategies, positionOf } from './position';

const DEFAULT_QUANTITY = 100;

/** An order as the strategy's author described it, not validated yet. */
export type OrderDescription = Partial<
  Record<keyof ManualOrderRequest | 'positionCash' | 'notional' | 'intent' | 'reason', unknown>
>;

/** Returns null for an action without an order. */
export function readDescription(action: StrategyAction): OrderDescription | null {
  const own = (action as { orderPayload?: unknown }).orderPayload;
  const described = action.payload?.['orderPayload'] ?? own;
  return isRecord(described) ? described : null;
}

const readIntent = (action: StrategyAction): string =>
  readText(readDescription(action)?.intent).trim().toLowerCase();

export const asksToClose = (action: StrategyAction): boolean =>
  action.type === 'close_position' || readIntent(action) === 'exit';

/** Whether the action itself asks for an exit. Without an intent, its signal decides, or else the match's. */
export const isClosing = (action: StrategyAction, signal: StrategySignalDirection | null) =>
  asksToClose(action) || (!readIntent(action) && (action.signal ?? signal) === 'exit');

/** Whether the order was meant to open a position, whatever the account holds by now. */
export const asksToEnter = (action: StrategyAction): boolean => readIntent(action) === 'entry';

/** The default for an order that gives neither a quantity nor a cash amount. */
function getDefaultQuantity(
  { entry, ...definition }: ClientStrategyDefinition,
  price: number | null,
): number | null {
  if (entry?.quantityMode === 'position_size') {
    return sharesFor(resolvePositionCash({ entry, ...definition }), price);
  }
  return toPositive(entry?.quantity) ?? DEFAULT_QUANTITY;
}

function resolveQuantity(
  described: OrderDescription,
  definition: ClientStrategyDefinition,
  currentPrice: number | null,
): number | null {
  const quantity = toPositive(described.quantity);
  // Less than one is refused later, with its reason.
  if (quantity) return quantity < 1 ? quantity : Math.floor(quantity);
  // A calculated amount of 0, or of an unknown figure, must not become the default.
  if (orderAmounts.every((name) => described[name] === undefined))
    return getDefaultQuantity(definition, currentPrice);
  const cash = toPositive(described.positionCash ?? described.notional);
  const price = described.referencePrice ?? described.capturedPrice ?? currentPrice;
  return sharesFor(cash, toPositive(price));
}

/** Caps the quantity at the position: any excess would open one in the opposite direction. */
function capByPosition(
  quantity: number,
  { side, isExit, position }: { side: OrderSide; isExit: boolean; position: number },
): number {
  if (side === 'buy') return isExit ? Math.min(quantity, Math.max(0, -position)) : quantity;
  if (position === 0) return isExit ? 0 : quantity;
  return Math.min(quantity, Math.max(0, position));
}

/**
 * Also returns null for an order that can't be sent, or an entry while an earlier one is still
 * open.
 */
export function actionToOrderIntent(
  action: StrategyAction,
  { id: strategyId, definition = {} }: ClientStrategyDocument,
  context: StrategyContext,
  matchSignal: StrategySignalDirection | null = null,
): StrategyOrderIntent | null {
  const described = readDescription(action);
  if (!described || action.type === 'cancel_order') return null;
  const named = readText(described.symbol);
  if (named && !isSameSymbol(normalizeSymbol(named), context.symbol)) return null;

  const position = positionOf(context);
  const intent = readText(described.intent).trim();
  const signal = action.signal ?? matchSignal;
  const isExitItself = isClosing(action, signal);
  const side = readSide(described.side, isExitItself && position > 0 ? 'sell' : 'buy');
  const orderType = readOrderType(described.orderType, 'market');
  if (!side || !orderType) return null;

  const isAgainst =
    isAgainstPosition(side, position) &&
    // "Buy 20" beside another strategy's short position is no exit from that.
    !(side === 'buy' && signal === 'long' && isOfOtherStrategies(context));
  const isPurchase = side === 'buy' && (described.side != null || signal === 'long');
  const isExit =
    isExitItself ||
    // Caps a sell against a long position at the position, whatever intent the strategy names.
    (isAgainst && side === 'sell') ||
    (!intent && (isAgainst || describesExit(action, described.reason, isPurchase)));
  // Cash is for entries: at today's price it would close another number of shares.
  const closesAll = isExitItself && described.quantity === undefined;
  const wanted = closesAll
    ? Math.abs(position)
    : resolveQuantity(described, definition, currentPriceOf(context));
  if (wanted === null) return null;
  const quantity = capByPosition(wanted, { side, isExit, position });
  if (quantity === 0 && (isExit || wanted > 0)) return null;
  // Authors who set a reference keep track of their orders themselves.
  const orderRef = readText(described.orderRef) || null;
  if (!isExit && !orderRef && isEntryPending(context, strategyId)) return null;

  const { takeProfit, stopLoss, enableTakeProfit, enableStopLoss } = described;
  const price = (name: keyof OrderDescription) => (described[name] ?? null) as number | null;
  return {
    symbol: context.symbol,
    side,
    intent: isExit ? 'exit' : intent || 'entry',
    orderType,
    quantity,
    positionCash: price('positionCash') ?? price('notional'),
    limitPrice: price('limitPrice'),
    stopPrice: price('stopPrice'),
    referencePrice: price('referencePrice'),
    capturedPrice: price('capturedPrice'),
    lockCapturedPrice: described.lockCapturedPrice as boolean | undefined,
    outsideRth: (described.includeOutsideRth ?? described.outsideRth) as boolean | undefined,
    enableTakeProfit: isExitEnabled(enableTakeProfit, takeProfit, ['percent', 'targetPrice']),
    takeProfit: takeProfit as TakeProfitRequest | undefined,
    enableStopLoss: isExitEnabled(enableStopLoss, stopLoss, ['percent', 'triggerPrice']),
    stopLoss: stopLoss as StopLossRequest | undefined,
    orderRef,
  };
}

/** Without a flag, an exit is enabled if it has a distance or a price. */
function isExitEnabled(flag: unknown, exit: unknown, prices: readonly string[]): boolean {
  if (!isRecord(exit)) return Boolean(flag);
  return Boolean(flag ?? exit['enabled'] ?? prices.some((name) => toPositive(exit[name])));
}
