import type { BrokerSubmitResult } from './broker-records';

/** In these an order works no more. */
const ended = ['inactive', 'apicancelled', 'cancelled', 'canceled', 'rejected', 'expired', 'error'];

export const hasOrderEnded = (status: string) => ended.includes(status.toLowerCase());

/**
 * What became of an order that was handed to its broker: one may take the call but not the order, or
 * take it with something that the user must know, such as a refused exit.
 */
export function judgeSubmission({ orders, warnings = [] }: BrokerSubmitResult) {
  const parent = orders.find(({ role }) => role === 'parent');
  const status = parent?.status ?? 'Submitted';
  const filled = parent?.filled || 0;
  const hasEnded = hasOrderEnded(status);
  return {
    parent,
    status,
    isRefused: hasEnded && filled === 0,
    warnings:
      hasEnded && filled > 0
        ? [...warnings, `The order has ended with ${filled} shares filled.`]
        : warnings,
  };
}
