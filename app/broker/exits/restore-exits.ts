import type { BrokerExecution, BrokerOrder, BrokerPosition } from '../../shared/broker-records';
import { outcomeOf } from '../../shared/errors';
import {
  countShares,
  coverOf,
  groupOf,
  isMarketOrder,
  isStopOrder,
  toStopReference,
  wholeShares,
} from '../../shared/exit-cover';
import type { ManualOrderPayload, OrderSide } from '../../shared/manual-orders';
import { countMissingShares } from '../../shared/missing-exits';
import { roomBeyondTrigger } from '../../shared/price-decimals';
import { judgeSubmission } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { readWhole } from '../open-account';
import { roundToTick } from '../order-prices';
import type { DisplacedExit } from '../protection';
import type { BrokerAccount } from '../types';
import { isChanging } from './closing-orders';

/** A trailing stop can only be placed on the broker's own platform. */
const canPlace = ({ orderType, auxPrice }: BrokerOrder) =>
  orderType.startsWith('STP') && auxPrice !== null;

function makeStopOrder(
  { symbol, action, auxPrice, lmtPrice, tif, outsideRth }: BrokerOrder,
  quantity: number,
  orderRef: string,
): ManualOrderPayload {
  const side = action === 'SELL' ? 'sell' : 'buy';
  const trigger = auxPrice!;
  const room = roomBeyondTrigger(trigger);
  return {
    symbol,
    side,
    orderType: 'stop',
    quantity,
    stopPrice: trigger,
    limitPrice: lmtPrice || roundToTick(side === 'sell' ? trigger - room : trigger + room),
    referencePrice: null,
    capturedPrice: null,
    lockCapturedPrice: false,
    outsideRth,
    tif,
    takeProfitPercent: null,
    takeProfitPrice: null,
    stopLossPercent: null,
    stopLossTriggerPrice: null,
    stopLossLimitPrice: null,
    stopLossQuantity: null,
    clientTag: null,
    orderRef,
  };
}

const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);

/** Whether it is the exit, or what a change has made of it: Alpaca gives that a new id. */
const isSameExit = (order: BrokerOrder, terms: BrokerOrder) =>
  isStopOrder(order) === isStopOrder(terms) &&
  (groupOf(order) === groupOf(terms) ||
    (order.parentId === null && order.orderRef !== null && order.orderRef === terms.orderRef));

/**
 * Returns the exits with the shares that lack them now. Some shares may be closed: by the order to which
 * the exits gave way, or by one of these that has filled first. An entry may have filled further.
 */
function findLacking(
  exits: readonly DisplacedExit[],
  closing: readonly BrokerOrder[],
  executions: readonly BrokerExecution[],
): DisplacedExit[] {
  const { gaveWayTo, order } = exits[0]!;
  const countFilled = (isMeant: (fill: BrokerExecution) => unknown) =>
    sum(executions.filter(isMeant).map(({ quantity }) => quantity));
  const isClosing = ({ orderRef, orderId, action }: BrokerExecution) =>
    action === order.action &&
    // Alpaca shortens long references.
    ((orderRef && gaveWayTo?.startsWith(orderRef)) ||
      exits.some(({ terms }) => String(terms.orderId) === String(orderId)));
  const filledBefore = sum(exits.map(({ terms }) => terms.filled));
  const closed = Math.max(0, countFilled(isClosing) - filledBefore);
  const left = { 'stop-loss': closed, 'take-profit': closed };
  return exits.flatMap((exit) => {
    const { terms, entryFilled } = exit;
    const role = isStopOrder(terms) ? 'stop-loss' : 'take-profit';
    const ofEntry = countFilled(({ orderId }) => String(orderId) === String(terms.parentId));
    const opened = entryFilled === undefined ? 0 : Math.max(0, ofEntry - entryFilled);
    const working = closing
      .filter((one) => isSameExit(one, terms))
      .map(({ remaining }) => remaining);
    const lacking = Math.max(0, terms.remaining + opened - sum(working));
    const quantity = Math.max(0, lacking - left[role]);
    left[role] -= lacking - quantity;
    if (quantity === 0) return [];
    return {
      ...exit,
      order: { ...exit.order, quantity },
      terms: { ...terms, remaining: quantity },
    };
  });
}

export interface Restoration {
  /** Whether a stop-loss was placed again. */
  isRestored: boolean;
  /** Those that the position goes on without. */
  missing: DisplacedExit[];
}

/**
 * Puts stop-losses back for the shares that are still held and that no other order closes. All exits
 * must be for the same symbol and side. A take-profit isn't put back, since it wouldn't end with the
 * new stop-loss. Returns null if a market order or one that is being cancelled may still close the
 * shares, or if the outcome of a stop-loss isn't known; look again later.
 */
export async function restoreExits(
  account: BrokerAccount,
  exits: readonly DisplacedExit[],
  isMeant: (position: BrokerPosition) => boolean = () => true,
): Promise<Restoration | null> {
  const { symbol, action } = exits[0]!.order;
  const side: OrderSide = action === 'SELL' ? 'sell' : 'buy';
  const reading = await readWhole(account);
  const { trades } = reading;
  const { positions } = reading.account;
  const position = positions.find((one) => isSameSymbol(one.symbol, symbol));
  const { held, exits: closing } = coverOf({ positions, ...trades }, symbol, side);
  const open = trades.openOrders.filter((order) => isSameSymbol(order.symbol, symbol));
  if (closing.some(isMarketOrder) || open.some(isChanging)) return null;
  if (!position || wholeShares(held) === 0) return { isRestored: false, missing: [] };

  const missing = findLacking(exits, closing, trades.executions).filter(
    (exit) => countMissingShares([exit.order], { positions, openOrders: closing }) > 0,
  );
  if (!isMeant(position)) return { isRestored: false, missing };
  const restored: DisplacedExit[] = [];
  let bare = wholeShares(held - countShares(closing));
  for (const exit of missing) {
    const { terms } = exit;
    const quantity = Math.min(Math.floor(terms.remaining), bare);
    if (!isStopOrder(terms) || !canPlace(terms) || quantity < 1) continue;
    // Keeps the order recognizable as the strategy's.
    const orderRef = toStopReference(terms.orderRef ?? 'STOP');
    try {
      const result = await account.submitOrder(makeStopOrder(terms, quantity, orderRef));
      if (judgeSubmission(result).isRefused) break;
    } catch (error) {
      if (outcomeOf(error) === 'unknown') return null;
      break;
    }
    restored.push(exit);
    bare -= quantity;
  }
  return {
    isRestored: restored.length > 0,
    missing: missing.filter((exit) => !restored.includes(exit)),
  };
}
