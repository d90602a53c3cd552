import type { StrategyAction } from '../../../shared/strategy-evaluations';
import { readText } from '../../../shared/value-readers';

const exitWords = [
  /\b(exit|closing|closed|flatten|liquidate)\b/,
  /\bclose\s+(position|trade|order|long|short|all|out|before|at|due|because)\b/,
  /\b(take[_\s-]?profit|profit[_\s-]?target)\b/,
  /\b(target|stop)([_\s-]?loss)?\s+(hit|reached|triggered)\b/,
  /\bfor (a )?(target|stop|stop[_\s-]?loss|take[_\s-]?profit)\b/,
];
/** Nobody describes a purchase like this, unlike "closed above 100, exit at +1%". */
const shortExitWords = [/\b(clos|cover|exit)(e|ing)?\s+(the |a )?short\b/, /\bto cover\b/];

/**
 * Whether the action's text describes closing a position. A purchase can only close a short one.
 */
export function describesExit(
  { type, summary, payload }: StrategyAction,
  reason: unknown,
  isPurchase: boolean,
): boolean {
  const text = [type, summary, payload?.['reason'], reason]
    .map((part) => readText(part).replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join(' ')
    .toLowerCase();
  return (isPurchase ? shortExitWords : exitWords).some((words) => words.test(text));
}
