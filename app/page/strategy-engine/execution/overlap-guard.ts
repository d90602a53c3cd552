/**
 * Keeps a strategy from sending two orders for a symbol at once or shortly one after the other: the
 * first may not show in the position yet.
 */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import {
  coversExit,
  isCoolingDown,
  letsPass,
  ORDER_COOLDOWN_MS,
} from '../../../shared/strategy-order-rules';
import type { Execution } from './journal';
import { orderIntentKey, strategySymbolKey } from './records';

const isExit = ({ payload }: StrategyExecutionRecord) => payload.intent === 'exit';

/** Returns the earlier orders for which this one has to wait, and how long. */
function listObstacles(
  executions: readonly Execution[],
  order: StrategyExecutionRecord,
  now: number,
): { record: StrategyExecutionRecord; isSame: boolean; seconds: number }[] {
  return executions
    .filter(
      ({ wasTried, record }) =>
        wasTried &&
        record.id !== order.id &&
        !letsPass(record, order) &&
        strategySymbolKey(record) === strategySymbolKey(order),
    )
    .map(({ record, isUnderway, isSent, changedAt }) => {
      const isSame = orderIntentKey(record) === orderIntentKey(order);
      // An order that doesn't exist changes no position, but would be refused again until somebody edits it.
      const isEdited = record.strategyRules !== order.strategyRules;
      const isHarmless = !isUnderway && !isSent && (isExit(record) || isExit(order) || isEdited);
      const endedAt = isUnderway ? now : changedAt;
      const isOver = !isCoolingDown(endedAt, now) || (isHarmless && !isSame);
      const seconds = isOver ? 0 : Math.ceil((endedAt + ORDER_COOLDOWN_MS - now) / 1000);
      return { record, isSame, seconds };
    })
    .filter(({ seconds }) => seconds > 0)
    .toSorted((first, next) => next.seconds - first.seconds);
}

/** Returns why the order must wait, or null when it may be sent. */
export function findOverlap(
  executions: readonly Execution[],
  order: StrategyExecutionRecord,
  now: number,
): CodedText | null {
  const obstacles = listObstacles(executions, order, now);
  const same = obstacles.find(({ isSame }) => isSame);
  if (same) return codedText('SAME_ORDER_COOLING_DOWN', { seconds: same.seconds });
  const [first] = obstacles;
  const { strategyName: strategy, symbol } = order;
  return first === undefined
    ? null
    : codedText('STRATEGY_COOLING_DOWN', { strategy, symbol, seconds: first.seconds });
}

/** Whether an earlier exit closes, or has just tried to close, these shares. */
export const isExitUnderway = (
  executions: readonly Execution[],
  order: StrategyExecutionRecord,
  now: number,
): boolean => listObstacles(executions, order, now).some(({ record }) => coversExit(record, order));
