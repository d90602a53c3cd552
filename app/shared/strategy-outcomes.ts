/** What becomes of a strategy's order, as it is logged. */
import { codedText, joinSentences, type CodedText } from './coded-texts';
import { describeFailedExit, type PositionExitReply } from './position-exits';
import type { StrategyExecutionRecord } from './strategy-executions';
import { judgeSubmission } from './submitted-orders';

type Execution = StrategyExecutionRecord;

/** Returns the fields that tell the user what went wrong. */
export function explain(reasons: readonly CodedText[]): Pick<Execution, 'error' | 'reasons'> {
  return { error: joinSentences(reasons.map(({ text }) => text)) || null, reasons };
}

/** Returns a strategy's exit with the server's reply to it. */
export function settleExit(exit: Execution, reply: PositionExitReply): Execution {
  if (reply.success) {
    const { order: response } = reply;
    const payload = { ...exit.payload, quantity: response.summary.quantity };
    const { warnings } = judgeSubmission(response.brokerResponse);
    return { ...exit, payload, response, status: 'live_submitted', ...explain(warnings) };
  }
  const { outcome, wasAnnounced } = reply;
  // Once the server has logged the exit, it refuses a second one: so asking again is safe.
  const isRetried = outcome === 'notSent';
  const isWithdrawn = wasAnnounced && outcome !== 'unknown';
  const reasons = describeFailedExit(reply);
  const all = isRetried ? [codedText('ORDER_NOT_SENT'), ...reasons] : reasons;
  return { ...exit, status: 'error', outcome, ...explain(all), isWithdrawn, isRetried };
}

/** The strategy may not ask again for an exit that the user has approved, so they decide again. */
export const askAgain = (unsent: Execution): Execution => ({
  ...unsent,
  status: 'pending_manual',
  outcome: undefined,
  isApproved: undefined,
  isRetried: undefined,
});
