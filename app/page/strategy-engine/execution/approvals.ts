import { isSameAccount } from '../../../shared/account-names';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type {
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import { rulesOf } from '../../../shared/strategy-rules';
import { describePassedStop } from '../orders/passed-stop';
import type { DeskRecords } from './desk-records';
import type { OrderSender } from './order-sender';
import { explain, isSameEtDayRecord, orderIntentKey, pendingIntentKey } from './records';
import { findOverlap, refuse, type RefusalLog } from './refusals';

type Execution = StrategyExecutionRecord;

/**
 * The percentages of a market order's stop-loss and take-profit count from the price at which it is
 * sent. From that of an hour ago, the shares could be sold immediately.
 */
function atPrice(order: StrategyOrderIntent, price: number | null): StrategyOrderIntent {
  const { orderType, lockCapturedPrice } = order;
  return orderType === 'market' && !lockCapturedPrice && price
    ? { ...order, referencePrice: price }
    : order;
}

/** Returns why the strategy would no longer ask for this order, or null. */
function findChange(
  { strategyId, strategyRules }: Execution,
  strategies: readonly ClientStrategyDocument[],
): CodedText | null {
  const strategy = strategies.find(({ id }) => id === strategyId);
  if (strategy?.status !== 'active') return codedText('STRATEGY_NOT_ACTIVE');
  const isSame = strategyRules === undefined || strategyRules === rulesOf(strategy);
  return isSame ? null : codedText('STRATEGY_CHANGED');
}

interface ApprovalsOptions {
  records: DeskRecords;
  sender: OrderSender;
  refusals: RefusalLog;
  /** Called for an order that another window has sent. */
  followOther: (record: Execution) => void;
  /** Returns the present price of the order's symbol. */
  findPrice: (record: Execution) => number | null;
  now: () => number;
}

/** Holds orders until the user approves or rejects them, at most until the end of the day. */
export function createApprovals({
  records,
  sender,
  refusals,
  followOther,
  findPrice,
  now,
}: ApprovalsOptions) {
  /** Those whose orders are being sent. */
  const approved = new Set<Execution>();
  /** When an entry or exit was last rejected. Milliseconds since 1970. */
  const rejectedAt = new Map<string, number>();

  /** `strategies` is undefined while the stored ones aren't known. */
  function expireOutdated(strategies?: readonly ClientStrategyDocument[]): void {
    for (const record of records.getPending()) {
      const reason = isSameEtDayRecord(record, now())
        ? strategies && findChange(record, strategies)
        : codedText('APPROVAL_EXPIRED');
      if (reason) records.settle({ ...record, status: 'expired', ...explain([reason]) });
    }
  }

  return {
    /** Withdraws orders of earlier days, and of strategies that have changed since. */
    expireOutdated,

    request(record: Execution): void {
      // The account may have become known only on the next day.
      if (!isSameEtDayRecord(record, now())) return;
      const key = pendingIntentKey(record);
      const pending = records.getPending();
      const isDuplicate = (one: Execution) =>
        pendingIntentKey(one) === key ||
        (!(record.asksOnce && record.payload.intent === 'exit') &&
          orderIntentKey(one) === orderIntentKey(record) &&
          isSameAccount(one.account, record.account));
      if ([...pending, ...approved].some(isDuplicate)) return;
      // The last order may not show in the position yet: approved later, this one would double it.
      if (record.payload.intent !== 'exit' && sender.findRefusal(record)) return;
      // A strategy that matches at every price would request it again immediately.
      if (isCoolingDown(rejectedAt.get(key) ?? -Infinity, now())) return;
      records.addApproval(record);
    },

    async approve(id: string): Promise<void> {
      expireOutdated();
      const approval = records.getPending().find((one) => one.id === id);
      if (!approval) return;
      const payload = atPrice(approval.payload, findPrice(approval));
      const record = {
        ...approval,
        ...explain([]),
        payload,
        isForOtherAccount: undefined,
        isApproved: true,
      };
      const passedStop = describePassedStop(payload, findPrice(approval));
      if (passedStop) {
        // The user decides again, perhaps when the price has come back.
        records.takeApproval(approval);
        records.returnApproval({ ...approval, ...explain([passedStop]) });
        return;
      }
      const refusal = findOverlap(sender, record);
      if (refusal) {
        records.settleAttempt(refuse(record, refusal));
        return;
      }
      records.takeApproval(approval);
      approved.add(record);
      records.show({ ...record, status: 'submitting' });
      const { record: outcome, refusal: reason } = await sender.send(record, {
        fallback: 'Failed to submit manual strategy order.',
      });
      approved.delete(record);
      if (reason === 'OTHER_ACCOUNT') {
        sender.release(record);
        records.returnApproval({ ...approval, isForOtherAccount: true });
      } else if (reason === 'ORDER_SENT_BEFORE') {
        followOther(record);
      } else {
        refusals.forget(record);
        records.settleAttempt(outcome);
      }
    },

    /** `handled`: the user has sent the prepared order manually. */
    decide(id: string, status: 'rejected' | 'handled'): void {
      const record = records.getPending().find((one) => one.id === id);
      if (!record) return;
      if (status === 'rejected') rejectedAt.set(pendingIntentKey(record), now());
      records.settle({ ...record, status });
    },
  };
}

export type Approvals = ReturnType<typeof createApprovals>;
