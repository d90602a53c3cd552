import { isDiskFull } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import type { BrokerOrder } from '../../shared/broker-records';
import { codedText, type CodedText } from '../../shared/coded-texts';
import { AppError, errorMessage, errorText, outcomeOf } from '../../shared/errors';
import { isOnSide, isStopOrder, type Reduction } from '../../shared/exit-cover';
import type { ManualOrderReply, OrderSide } from '../../shared/manual-orders';
import type { FailedExit, PositionExitReply, StopLossState } from '../../shared/position-exits';
import type { StrategyExecutionRecord } from '../../shared/strategy-executions';
import { fillsAtOnce } from '../../shared/strategy-order-rules';
import { hasEndedEarly, judgeSubmission } from '../../shared/submitted-orders';
import { buildManualOrderReply } from '../manual-order-reply';
import type { DisplacedExit, Protection } from '../protection';
import type { BrokerAccount } from '../types';
import { needsRoom, type Room } from './closing-orders';
import { cancelOrders, reduceOrders } from './give-way';
import { planExit, type PositionExit } from './plan-exit';
import type { StrategyTools } from './plan-signal-exit';
import { restoreExits } from './restore-exits';

const logger = createLogger('PositionExits');

export interface ExitTools extends StrategyTools {
  protection: Pick<Protection, 'displace' | 'settle'>;
  /** Writes a client strategy's exit to the execution log. Throws if it mustn't be sent. */
  announce: (record: StrategyExecutionRecord) => Promise<void>;
  now: () => number;
}

/**
 * Returns the exits that give way, with the shares that each gives up. Those of an entry that has filled
 * further while it was cancelled were to protect the new shares, too.
 */
function listDisplaced(
  { replaced, reduced }: Room,
  side: OrderSide,
  grownBy: number,
): BrokerOrder[] {
  const widen = (order: BrokerOrder) =>
    replaced.some(({ orderId }) => orderId === order.parentId)
      ? { ...order, remaining: order.remaining + grownBy }
      : order;
  const shrink = ({ order, quantity }: Reduction) => ({
    ...order,
    remaining: order.totalQuantity - quantity,
  });
  return [...replaced.map(widen), ...reduced.map(shrink)].filter((order) => isOnSide(order, side));
}

type Failure = Omit<FailedExit, 'success' | 'cancelledOrders' | 'stopLoss' | 'wasAnnounced'>;

function describeFailure(error: unknown, isSubmitted: boolean): Failure {
  const { text, code, values } = errorText(error, 'The broker gave no reason.');
  const early = error instanceof AppError ? error.outcome : undefined;
  const outcome = isSubmitted ? outcomeOf(error) : (early ?? 'notSent');
  return { outcome, error: text, code, values };
}

interface Submission {
  order: ManualOrderReply;
  /** Whether the order works no more. */
  isOver: boolean;
  isFilled: boolean;
}

/**
 * Closes a position, or a part of it. Must have the symbol's turn: nothing else may trade it
 * meanwhile. Never rejects.
 */
export async function closePosition(
  account: BrokerAccount,
  exit: PositionExit,
  { protection, announce, now, ...strategies }: ExitTools,
): Promise<PositionExitReply> {
  const { payload, summary, execution } = exit;
  const { side } = payload;
  // Decided once: the session may end while the replaced orders are being cancelled.
  const canFillAtOnce = fillsAtOnce(payload, account.broker, now());
  const progress = {
    wasAnnounced: false,
    warnings: [] as CodedText[],
    cancelled: [] as readonly BrokerOrder[],
    hasRoom: false,
    /** An entry has filled further while it was cancelled with its exits. */
    hasGrown: false,
    restoreReduced: async () => {},
    displaced: [] as readonly DisplacedExit[],
    isSubmitted: false,
  };
  const planNow = () => planExit(account, exit, { canFillAtOnce, ...progress }, strategies);

  /** Returns the quantity that is left to close once the other orders have given way. */
  async function makeWay(planned: Awaited<ReturnType<typeof planNow>>): Promise<number> {
    const { replaced, reduced, holder, averageCost } = planned;
    const displace = (grownBy: number) => {
      const exits = listDisplaced(planned, side, grownBy);
      progress.displaced = protection.displace(holder, exits, {
        averageCost,
        gaveWayTo: payload.orderRef,
      });
    };
    displace(0);
    progress.restoreReduced = await reduceOrders(account, reduced);
    progress.cancelled = replaced;
    await cancelOrders(account, replaced);
    progress.hasRoom = true;
    const left = await planNow();
    // Somebody else has placed new ones meanwhile.
    if (needsRoom(left)) throw new AppError(codedText('EXITS_IN_THE_WAY'), { outcome: 'refused' });
    progress.hasGrown = left.rest > planned.rest;
    if (progress.hasGrown) displace(left.rest - planned.rest);
    return left.quantity;
  }

  /** Getting out is worth more than the log line. */
  async function announceOrWarn(record: StrategyExecutionRecord): Promise<void> {
    try {
      await announce(record);
      progress.wasAnnounced = true;
    } catch (error) {
      if (error instanceof AppError && error.outcome) throw error;
      logger.error('An exit is missing in the log:', errorMessage(error, 'unwritable'));
      progress.warnings.push(
        codedText(isDiskFull(error) ? 'EXIT_NOT_LOGGED_DISK_FULL' : 'EXIT_NOT_LOGGED'),
      );
    }
  }

  async function send(): Promise<Submission> {
    const planned = await planNow();
    if (execution) await announceOrWarn(execution);
    const left = needsRoom(planned) ? await makeWay(planned) : planned.quantity;
    const order = { ...payload, quantity: left };
    progress.isSubmitted = true;
    const answer = await account.submitOrder(order);
    const result = { ...answer, warnings: [...(answer.warnings ?? []), ...progress.warnings] };
    const { isRefused, status, filled } = judgeSubmission(result);
    if (isRefused) throw new AppError(codedText('ORDER_REJECTED', { status }));
    return {
      order: buildManualOrderReply(order, summary, result),
      isOver: hasEndedEarly(status),
      isFilled: filled >= left,
    };
  }

  /** Protects again what the exit has left open. */
  async function restoreStops(isOver: boolean): Promise<StopLossState> {
    const { displaced } = progress;
    if (displaced.length === 0) return 'kept';
    const restoration = isOver ? await restoreExits(account, displaced).catch(() => null) : null;
    // Without a result, the exit may still fill, so the server looks again later.
    const { isRestored, missing } = restoration ?? { isRestored: false, missing: displaced };
    if (restoration) protection.settle(displaced, missing);
    if (missing.some(({ terms }) => isStopOrder(terms))) return 'missing';
    return isRestored ? 'restored' : 'kept';
  }

  const attempt = await send().catch((error: unknown) =>
    describeFailure(error, progress.isSubmitted),
  );
  const { wasAnnounced } = progress;
  if ('order' in attempt) {
    const { order, isOver, isFilled } = attempt;
    const isSettled = isFilled && !progress.hasGrown;
    if (isSettled) protection.settle(progress.displaced, []);
    const stopLoss = isSettled ? 'kept' : await restoreStops(isOver);
    const cancelledOrders = [...progress.cancelled];
    return { success: true, outcome: 'sent', order, stopLoss, cancelledOrders, wasAnnounced };
  }
  const isOver = attempt.outcome !== 'unknown';
  if (isOver) await progress.restoreReduced();
  const stopLoss = await restoreStops(isOver);
  const cancelledOrders = [...progress.cancelled];
  return { success: false, ...attempt, stopLoss, cancelledOrders, wasAnnounced };
}
