import type { StrategyAction } from '../../../shared/strategy-evaluations';
import { readText } from '../../../shared/value-readers';

const exitWords = [
  /\b(exit|closing|closed|flatten|liquidate)\b/,
  /\bclose\s+(position|trade|order|long|short|all|out|before|at|due|because)\b/,
  /\b(take[_\s-]?profit|profit[_\s-]?target)\b/,
  /\b(target|stop)([_\s-]?loss)?\s+(hit|reached|triggered)\b/,
  /\bfor (a )?(target|stop|stop[_\s-]?loss|take[_\s-]?profit)\b/,
];

/** Whether the action's text describes closing a position. */
export function describesExit(
  { type, summary, payload }: StrategyAction,
  reason: unknown,
): boolean {
  const text = [type, summary, payload?.['reason'], reason]
    .map((part) => readText(part).replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
  return exitWords.some((words) => words.test(text));
}
