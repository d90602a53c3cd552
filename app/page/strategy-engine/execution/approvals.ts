import { isSameAccount } from '../../../shared/account-names';
import { codedText } from '../../../shared/coded-texts';
import type {
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { isCoolingDown } from '../../../shared/strategy-order-rules';
import type { DeskRecords } from './desk-records';
import type { OrderSender } from './order-sender';
import { explain, isSameEtDayRecord, orderIntentKey, pendingIntentKey } from './records';
import { findOverlap, refuse, type RefusalLog } from './refusals';

type Execution = StrategyExecutionRecord;

/** The user has changed the strategy since, perhaps its quantity or stop-loss. */
const isOfOlderVersion = (earlier: Execution, later: Execution) =>
  (earlier.strategyVersion ?? 0) < (later.strategyVersion ?? 0);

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

  function expireOld(): void {
    for (const record of records.getPending()) {
      if (isSameEtDayRecord(record, now())) continue;
      records.settle({ ...record, status: 'expired', ...explain([codedText('APPROVAL_EXPIRED')]) });
    }
  }

  return {
    expireOld,

    request(record: Execution): void {
      // The account may have become known only on the next day.
      if (!isSameEtDayRecord(record, now())) return;
      const pending = records.getPending();
      const waiting = pending.filter((one) => pendingIntentKey(one) === pendingIntentKey(record));
      const outdated = waiting.filter((one) => isOfOlderVersion(one, record));
      const current = pending.filter((one) => !outdated.includes(one));
      const isDuplicate = (one: Execution) =>
        orderIntentKey(one) === orderIntentKey(record) &&
        isSameAccount(one.account, record.account);
      if (waiting.length > outdated.length || [...current, ...approved].some(isDuplicate)) return;
      // The last order may not show in the position yet: approved later, this one would double it.
      if (record.payload.intent !== 'exit' && sender.findRefusal(record)) return;
      // A strategy that matches at every price would request it again immediately.
      if (isCoolingDown(rejectedAt.get(pendingIntentKey(record)) ?? -Infinity, now())) return;
      for (const one of outdated) {
        records.settle({ ...one, status: 'expired', ...explain([codedText('STRATEGY_CHANGED')]) });
      }
      records.addApproval(record);
    },

    async approve(id: string): Promise<void> {
      expireOld();
      const approval = records.getPending().find((one) => one.id === id);
      if (!approval) return;
      const payload = atPrice(approval.payload, findPrice(approval));
      const record = { ...approval, payload, isForOtherAccount: undefined };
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
        records.returnApproval({ ...record, isForOtherAccount: true });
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
