import type { BrokerSubmitResult } from './broker-records';
import { codedText } from './coded-texts';

const endedEarly = [
  'inactive',
  'apicancelled',
  'cancelled',
  'canceled',
  'rejected',
  'expired',
  'error',
];

/** Whether an order works no more, although it hasn't filled completely. */
export const hasEndedEarly = (status: string) => endedEarly.includes(status.toLowerCase());

/** Whether the broker has taken a cancel, and still has to carry it out. */
export const isBeingCancelled = (status: string) => /^pending_?cancel$/i.test(status);

/**
 * Classifies the result of a submission. A broker may accept the request but reject the order, or
 * accept the order with a warning, such as a rejected exit.
 */
export function judgeSubmission({ orders, warnings = [] }: BrokerSubmitResult) {
  const parent = orders.find(({ role }) => role === 'parent');
  const status = parent?.status ?? 'Submitted';
  const filled = parent?.filled || 0;
  const hasEnded = hasEndedEarly(status);
  return {
    parent,
    status,
    filled,
    isRefused: hasEnded && filled === 0,
    warnings:
      hasEnded && filled > 0 ? [...warnings, codedText('ORDER_ENDED_EARLY', { filled })] : warnings,
  };
}
