import type { ClientStrategyDocument } from './client-strategies';
import { codedText, type CodedText } from './coded-texts';
import { hashText } from './hash-text';
import type { StrategyExecutionRecord } from './strategy-executions';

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

/** Whether the strategy runs, and sends orders without asking. */
export const isAutomatic = ({ status, definition }: ClientStrategyDocument): boolean =>
  status === 'active' && definition?.executionMode === 'live';

/** Returns why the strategy, as it is stored now, would no longer ask for an order, or null. */
export function findStrategyChange(
  { strategyRules }: Pick<StrategyExecutionRecord, 'strategyRules'>,
  strategy: ClientStrategyDocument | undefined,
): CodedText | null {
  if (strategy?.status !== 'active') return codedText('STRATEGY_NOT_ACTIVE');
  const isSame = strategyRules === undefined || strategyRules === rulesOf(strategy);
  return isSame ? null : codedText('STRATEGY_CHANGED');
}
