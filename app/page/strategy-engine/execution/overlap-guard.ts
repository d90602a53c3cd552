/**
 * Keeps a strategy from sending two orders for a symbol at once or shortly one after the other: the
 * first may not show in the position yet.
 */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import {
  closesSameSide,
  isCoolingDown,
  isSentAtMarket,
  isStopLoss,
  letsPass,
  ORDER_COOLDOWN_MS,
} from '../../../shared/strategy-order-rules';
import type { Execution } from './journal';
import { countClosable, orderIntentKey, strategySymbolKey } from './records';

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
        // Such as an approval that nobody has answered in time.
        record.status !== 'expired' &&
        record.id !== order.id &&
        !letsPass(record, order) &&
        strategySymbolKey(record) === strategySymbolKey(order),
    )
    .map(({ record, isUnderway, isSent, changedAt }) => {
      const isSame = orderIntentKey(record) === orderIntentKey(order);
      // An order that doesn't exist changes no position, but would be refused again until somebody edits it. What
      // the user approves is up to them.
      const isEdited = record.strategyRules !== order.strategyRules;
      const isHarmless = !isUnderway && !isSent && (isExit(record) || isExit(order) || isEdited);
      const endedAt = isUnderway ? now : changedAt;
      const isOver = !isCoolingDown(endedAt, now) || (isHarmless && (!isSame || record.isApproved));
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
  const first = same ?? obstacles[0];
  if (!first) return null;
  const { seconds } = first;
  const { strategyName: strategy, symbol } = order;
  const reason = same
    ? codedText('SAME_ORDER_COOLING_DOWN', { seconds })
    : codedText('STRATEGY_COOLING_DOWN', { strategy, symbol, seconds });
  return codedText('OVERLAP_GUARD', { reason: [reason] });
}

export const isAtLimit = ({ payload }: StrategyExecutionRecord) =>
  payload.orderType !== 'stop' && !isSentAtMarket(payload);

/** An exit at a limit may never fill, so it only stands for another one. */
export const isLessSure = (
  earlier: StrategyExecutionRecord,
  later: StrategyExecutionRecord,
): boolean => isExit(later) && isAtLimit(earlier) && !isAtLimit(later);

/**
 * Whether earlier exits close all that this one would, or wait for that. The position may not show yet that they
 * have. One that the strategy asks for only once is for further shares, if any are left. A stop-loss may never
 * fill.
 */
export function isAlreadyExiting(
  executions: readonly Execution[],
  waitingExits: readonly StrategyExecutionRecord[],
  exit: StrategyExecutionRecord,
  now: number,
): boolean {
  const { position, payload, asksOnce } = exit;
  const obstacles = listObstacles(executions, exit, now).map(({ record }) => record);
  const earlier = new Map([...waitingExits, ...obstacles].map((one) => [one.id, one]));
  const leaving = [...earlier.values()]
    .filter((one) => closesSameSide(one, exit) && !isStopLoss(one) && !isLessSure(one, exit))
    .map((one) => {
      const { quantity, orderRef } = one.payload;
      // The author may use one reference for several orders.
      const countFilled = (at: typeof position) => at?.fills?.[orderRef ?? ''] ?? 0;
      return quantity - Math.abs(countFilled(position) - countFilled(one.position));
    })
    .reduce((sum, shares) => sum + shares, 0);
  return leaving > 0 && leaving >= (asksOnce ? countClosable(exit) : payload.quantity);
}
