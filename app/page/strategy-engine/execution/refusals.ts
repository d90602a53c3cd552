/** Why an order that needs no approval isn't sent. */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { SafetyInput } from '../safety/checks';
import { buildPreLiveSafetyReport, findBlockers, needsUser } from '../safety/safety-report';
import type { Execution } from './journal';
import { explain, hasNoOrder, strategySymbolKey } from './records';

export interface Refusal {
  reason: CodedText;
  /** Whether the user gets a card, because nothing else on the screen shows the reason. */
  needsCard: boolean;
}

export function findRefusal(
  run: ClientStrategyEvaluation,
  { payload }: StrategyExecutionRecord,
  limits: Pick<SafetyInput, 'riskLimits' | 'riskRuntime' | 'now'>,
): Refusal | null {
  const { context, strategy } = run;
  const isExit = payload.intent === 'exit';
  const report = buildPreLiveSafetyReport({ strategy, context, run, order: payload, ...limits });
  const blockers = findBlockers(report, isExit);
  if (blockers.length === 0) return null;
  const titles = blockers.map(({ id, title }) => ({ text: title, code: id }));
  return {
    reason: codedText('SAFETY_BLOCKED', { titles }),
    needsCard: isExit || blockers.some(needsUser),
  };
}

/** Returns the record of an order that wasn't sent. */
export function refuse(
  record: StrategyExecutionRecord,
  ...reasons: CodedText[]
): StrategyExecutionRecord {
  return { ...record, status: 'error', outcome: 'notSent', ...explain(reasons) };
}

/** Without its figures, which change with every price. */
const reasonOf = ({ createdAt, payload, position, error }: StrategyExecutionRecord) =>
  // The average cost identifies the position: a refused exit from another one is reported again.
  [
    etDateOf(createdAt),
    payload.intent,
    position?.averageCost,
    error?.replace(/\d[\d.,]*/g, ''),
  ].join();

/**
 * Whether the page has reported this refusal since the strategy's last order in the symbol. A strategy
 * may match on every tick, and the day's log would soon be too long to load.
 */
export function isReported(
  executions: readonly Execution[],
  refused: StrategyExecutionRecord,
): boolean {
  const own = executions.filter(
    (one) => one.isOwn && strategySymbolKey(one.record) === strategySymbolKey(refused),
  );
  const lastOrderAt = Math.max(...own.map(({ isSent, changedAt }) => (isSent ? changedAt : 0)));
  return own.some(
    ({ record, changedAt }) =>
      hasNoOrder(record) && changedAt >= lastOrderAt && reasonOf(record) === reasonOf(refused),
  );
}
