import { isLeg } from '../../../shared/exit-cover';

/**
 * Alpaca replaces a modified order with a new one, which needs an unused client order id. It gets
 * the old id with a timestamp suffix. A counter wouldn't do: a rejected change uses up its id too.
 */
const MAX_LENGTH = 128;
const ENDING = /~[0-9a-z]{8}$/;

/** Returns the reference of the original order, without the suffix. */
export function readReference(clientOrderId: string): string {
  return clientOrderId.replace(ENDING, '');
}

/** A stop-loss that is put back on its own may have been put back before, under the same reference. */
export const toClientOrderId = (orderRef: string, now: number): string =>
  isLeg({ role: 'parent', orderRef })
    ? renewReference(orderRef, now)
    : orderRef.slice(0, MAX_LENGTH);

export function renewReference(clientOrderId: string, now: number): string {
  const ending = `~${now.toString(36).padStart(8, '0')}`;
  return readReference(clientOrderId).slice(0, MAX_LENGTH - ending.length) + ending;
}
