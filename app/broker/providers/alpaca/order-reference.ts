/**
 * A changed order is a new one at Alpaca and needs a reference that was never used. It gets the old
 * one with an ending made from the time: a refused change uses its reference up, so counting fails.
 */
const MAX_LENGTH = 128;
const ENDING = /~[0-9a-z]{8}$/;

/** The reference with which the order was first sent. */
export function readReference(clientOrderId: string): string {
  return clientOrderId.replace(ENDING, '');
}

export function renewReference(clientOrderId: string, now: number): string {
  const ending = `~${now.toString(36).padStart(8, '0')}`;
  return readReference(clientOrderId).slice(0, MAX_LENGTH - ending.length) + ending;
}
