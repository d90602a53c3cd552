import type { ClientStrategyDocument } from './client-strategies';
import { hashText } from './hash-text';

/** Descriptions decide about no order, and the execution mode only about who sends it. */
const otherFields = [
  'thesis',
  'summary',
  'expression',
  'notes',
  'label',
  'description',
  'holdingPeriod',
  'executionMode',
];

/** Identifies what a strategy does: its code, parameters and order terms. */
export function rulesOf({ source, code, irSpec, definition }: ClientStrategyDocument): string {
  const terms = JSON.stringify(definition, (key, value: unknown) =>
    otherFields.includes(key) ? undefined : value,
  );
  return hashText(JSON.stringify([source, code, irSpec, terms]));
}
