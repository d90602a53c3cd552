/** Validates an order request, from the page or any other caller, and builds the broker payload. */
import { codedText, type CodedText } from '../shared/coded-texts';
import { InvalidInputError } from '../shared/errors';
import { wholeShares } from '../shared/exit-cover';
import {
  isOrderType,
  ORDER_TYPES,
  type ManualOrderPayload,
  type ManualOrderSummary,
  type OrderSide,
  type OrderType,
} from '../shared/manual-orders';
import { roundToTick } from '../shared/price-decimals';
import { normalizeSymbol } from '../shared/symbols';
import { firstPresent, readText, toAmountOrNull, toBooleanFlag } from '../shared/value-readers';
import { hasOversizedFigure } from './figure-limit';
import {
  computeDirectionalStopLoss,
  computeDirectionalTakeProfit,
  moveBeyond,
} from './order-prices';

/** An order request that breaks a rule. The route returns 400 for it. */
export class ManualOrderValidationError extends InvalidInputError {
  override name = 'ManualOrderValidationError';
}

type Fields = Record<string, unknown>;

function refuseUnless(condition: boolean, message: string | CodedText): asserts condition {
  if (!condition) throw new ManualOrderValidationError(message);
}

function isPositive(value: number | null): value is number {
  return value !== null && value > 0;
}

function isSide(word: string): word is OrderSide {
  return word === 'buy' || word === 'sell';
}

/** `"market", "limit", or "stop"` */
const orderTypeChoice = new Intl.ListFormat('en', { type: 'disjunction' }).format(
  ORDER_TYPES.map((type) => `"${type}"`),
);

/** Only a missing value gets the fallback; any other invalid value is rejected later. */
function readWord(value: unknown, fallback: string): string {
  return readText(value || fallback).trim();
}

function readOwnText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}

/** Reads the first field that is present, even when it isn't a number. */
function readAmount(body: Fields, ...names: string[]): number | null {
  return toAmountOrNull(firstPresent(body, names));
}

/** Returns the limit and stop prices, each null for an order type that has none. */
function readPrices(
  body: Fields,
  orderType: OrderType,
  lockedPrice: number | null,
): { limitPrice: number | null; stopPrice: number | null } {
  switch (orderType) {
    case 'market':
      return { limitPrice: null, stopPrice: null };
    case 'limit': {
      const given = firstPresent(body, ['limitPrice', 'price', 'entryPrice']);
      const limitPrice = roundToTick(toAmountOrNull(given ?? lockedPrice));
      refuseUnless(limitPrice !== null, codedText('NO_LIMIT_PRICE'));
      return { limitPrice, stopPrice: null };
    }
    case 'stop': {
      const trigger = readAmount(body, 'stopPrice', 'price', 'entryPrice');
      refuseUnless(isPositive(trigger), codedText('NO_STOP_PRICE'));
      const given = firstPresent(body, ['limitPrice', 'stopLimitPrice']);
      const limitPrice = roundToTick(toAmountOrNull(given ?? trigger));
      refuseUnless(limitPrice !== null, 'Limit price is required for stop orders.');
      return { limitPrice, stopPrice: roundToTick(trigger) };
    }
  }
}

/** Of an order that closes a position. */
export const withoutExits = { enableTakeProfit: false, enableStopLoss: false };

/** A take-profit or stop-loss may come as a nested object, as top-level fields, or as a mix. */
function openExit(body: Fields, name: 'takeProfit' | 'stopLoss', switchName: string) {
  const value = body[name];
  const own = typeof value === 'object' && value !== null ? (value as Fields) : {};
  return {
    read: (field: string, flatField: string) =>
      toAmountOrNull(firstPresent(own, [field]) ?? firstPresent(body, [flatField])),
    /** Without an explicit flag, the exit is enabled when one of its prices is given. */
    isWanted: (...prices: (number | null)[]) =>
      [body[switchName], own['enabled']].find((flag) => typeof flag === 'boolean') ??
      prices.some(isPositive),
  };
}

function readTakeProfit(body: Fields, side: OrderSide, entryPrice: number | null) {
  const exit = openExit(body, 'takeProfit', 'enableTakeProfit');
  const percent = exit.read('percent', 'takeProfitPercent');
  const targetPrice = exit.read('targetPrice', 'takeProfitPrice');
  if (!exit.isWanted(percent, targetPrice)) return null;
  const price = computeDirectionalTakeProfit(side, entryPrice, { percent, targetPrice });
  refuseUnless(price !== null, codedText('NO_TAKE_PROFIT_PRICE'));
  return { percent, price };
}

function readStopLoss(
  body: Fields,
  { side, entryPrice, quantity }: { side: OrderSide; entryPrice: number | null; quantity: number },
) {
  const exit = openExit(body, 'stopLoss', 'enableStopLoss');
  const terms = {
    percent: exit.read('percent', 'stopLossPercent'),
    triggerPrice: exit.read('triggerPrice', 'stopLossTriggerPrice'),
    limitPrice: exit.read('limitPrice', 'stopLossLimitPrice'),
    limitPercent: exit.read('limitPercent', 'stopLossLimitPercent'),
  };
  if (!exit.isWanted(terms.percent, terms.triggerPrice)) return null;
  const prices = computeDirectionalStopLoss(side, entryPrice, terms);
  refuseUnless(prices !== null, codedText('NO_STOP_LOSS_PRICE'));

  const own = exit.read('quantity', 'stopLossQuantity');
  refuseUnless(own === null || own > 0, 'Stop-loss quantity must be positive.');
  const multiplier = exit.read('quantityMultiplier', 'stopLossQuantityMultiplier');
  refuseUnless(
    own !== null || multiplier === null || multiplier > 0,
    'Stop-loss quantity multiplier must be positive.',
  );
  const covered = wholeShares(own ?? quantity * (multiplier ?? 1));
  refuseUnless(covered >= 1, codedText('STOP_LOSS_BELOW_ONE'));
  return { percent: terms.percent, ...prices, quantity: covered };
}

/**
 * Throws a user-readable error for the first invalid field. Prices are rounded to the tick size. The
 * exits of a market order count from the newest price, since its sender may have lost the live ones.
 */
export function buildManualOrderRequest(
  body: Fields,
  now: number,
  findPrice = (_symbol: string, sent: number | null) => sent,
): { payload: ManualOrderPayload; summary: ManualOrderSummary } {
  const symbol = readText(body['symbol']).trim().toUpperCase();
  refuseUnless(symbol !== '', 'Symbol is required.');
  refuseUnless(normalizeSymbol(symbol) !== '', codedText('NOT_A_SYMBOL', { symbol }));
  const side = readWord(body['side'], 'buy').toLowerCase();
  refuseUnless(isSide(side), 'Side must be "buy" or "sell".');
  const requestedType = readWord(body['orderType'], 'limit').toLowerCase();
  refuseUnless(isOrderType(requestedType), `Order type must be ${orderTypeChoice}.`);

  const capturedPrice = readAmount(body, 'capturedPrice');
  const lockCapturedPrice = toBooleanFlag(body['lockCapturedPrice']);
  if (lockCapturedPrice) {
    refuseUnless(
      requestedType === 'market' || requestedType === 'limit',
      'Captured price lock is supported for market or limit orders only.',
    );
    refuseUnless(
      isPositive(capturedPrice),
      'Captured price is required when lockCapturedPrice is enabled.',
    );
  }
  const orderType = lockCapturedPrice ? 'limit' : requestedType;

  const wantedQuantity = readAmount(body, 'quantity');
  refuseUnless(isPositive(wantedQuantity), codedText('NO_QUANTITY'));
  const quantity = Math.floor(wantedQuantity);
  refuseUnless(quantity >= 1, codedText('QUANTITY_BELOW_ONE'));

  const lockedPrice = lockCapturedPrice ? capturedPrice : null;
  const { limitPrice, stopPrice } = readPrices(body, orderType, lockedPrice);
  const quotes = ['referencePrice', 'displayPrice', 'lastPrice', 'marketPrice'];
  const sentPrice =
    [...quotes.map((name) => readAmount(body, name)), limitPrice, stopPrice].find(isPositive) ??
    null;
  const referencePrice =
    orderType === 'market' ? (findPrice(symbol, sentPrice) ?? capturedPrice) : sentPrice;
  const entryPrice = limitPrice ?? referencePrice;
  const takeProfit = readTakeProfit(body, side, entryPrice);
  const stopLoss = readStopLoss(body, { side, entryPrice, quantity });

  const exits = {
    takeProfitPrice: takeProfit?.price ?? null,
    stopLossTriggerPrice: stopLoss?.triggerPrice ?? null,
    stopLossLimitPrice: stopLoss?.limitPrice ?? null,
    stopLossQuantity: stopLoss?.quantity ?? null,
  };
  const entry = [quantity, limitPrice, stopPrice, referencePrice, capturedPrice];
  refuseUnless(
    !hasOversizedFigure(...entry, ...Object.values(exits)),
    codedText('ORDER_TOO_LARGE'),
  );

  const prices = { capturedPrice, lockCapturedPrice, ...exits };
  return {
    payload: {
      symbol,
      side,
      orderType,
      quantity,
      // Its exits count from the trigger, near which the order fills.
      limitPrice: moveBeyond(side, stopPrice, readAmount(body, 'limitPercent')) ?? limitPrice,
      stopPrice,
      referencePrice,
      ...prices,
      outsideRth: toBooleanFlag(firstPresent(body, ['includeOutsideRth', 'outsideRth'])),
      tif: readWord(body['tif'], 'DAY').toUpperCase() || 'DAY',
      takeProfitPercent: takeProfit?.percent ?? null,
      stopLossPercent: stopLoss?.percent ?? null,
      clientTag: readOwnText(body['clientTag']),
      orderRef: readOwnText(body['orderRef']) ?? `MANUAL-${now}`,
    },
    summary: {
      entryPrice,
      ...prices,
      syntheticLimitFromMarket: lockCapturedPrice && requestedType === 'market',
      takeProfitEnabled: takeProfit !== null,
      stopLossEnabled: stopLoss !== null,
    },
  };
}
