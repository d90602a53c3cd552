/** Why an order that needs no approval isn't sent. */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { ORDER_COOLDOWN_MS } from '../../../shared/strategy-order-rules';
import { describePassedStop } from '../orders/passed-stop';
import { currentPriceOf } from '../orders/position';
import { moneyText } from '../money-text';
import { buildPreLiveSafetyReport, findBlockers, needsUser } from '../safety/safety-report';
import type { Execution, Journal } from './journal';
import { hasNoOrder, isSurplus, refuse, strategySymbolKey, withoutFigures } from './records';
import { summarizeToday } from './trades-today';
import type { DeskParts } from './types';

export interface Refusal {
  reason: CodedText;
  /** Whether the user gets a card, because nothing else on the screen shows the reason. */
  needsCard: boolean;
}

/** Checks an order against what its strategy sees now, and against the daily limits. */
export function findRefusal(
  run: ClientStrategyEvaluation,
  { payload: order, account, id: exceptId }: StrategyExecutionRecord,
  { journal, log, getInputs, now: clock }: DeskParts,
  fills = getInputs().fills,
): Refusal | null {
  const { context, strategy } = run;
  const { riskLimits } = getInputs();
  const now = clock();
  const riskRuntime = {
    ...summarizeToday(journal.list(), fills, { account, now, exceptId }),
    executionHistoryLoaded: log.isLoaded(),
    overlapCooldownSeconds: ORDER_COOLDOWN_MS / 1000,
  };
  const input = { strategy, context, run, order, riskLimits, riskRuntime, now };
  const isExit = order.intent === 'exit';
  const blockers = findBlockers(buildPreLiveSafetyReport(input), isExit);
  if (blockers.length > 0) {
    const limits: Record<string, string | number> = {
      'risk-max-trades-hit': riskLimits?.maxTradesPerDay ?? 0,
      'risk-max-daily-loss-hit': moneyText(riskLimits?.maxDailyLoss, context.account.baseCurrency),
    };
    const titles = blockers.map(({ id, title }) => {
      const limit = limits[id];
      return { text: title, code: id, ...(limit !== undefined && { values: { limit } }) };
    });
    const reason = codedText('SAFETY_BLOCKED', { titles });
    return { reason, needsCard: isExit || blockers.some(needsUser) };
  }
  const passedStop = describePassedStop(order, currentPriceOf(context));
  return passedStop && { reason: passedStop, needsCard: true };
}

/** Returns the daily limit that has held the order back, with its figure; undefined if none has. */
export const findReachedLimit = ({ reasons = [] }: StrategyExecutionRecord) =>
  reasons
    .flatMap(({ values = {} }) => Object.values(values))
    .flatMap((titles): readonly CodedText[] => (typeof titles === 'object' ? titles : []))
    .find(({ values }) => values?.['limit'] !== undefined);

const reasonOf = ({ createdAt, payload, position, error }: StrategyExecutionRecord) =>
  // The average cost identifies the position: a refused exit from another one is reported again.
  [etDateOf(createdAt), payload.intent, position?.averageCost, withoutFigures(error)].join();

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
  const orders = isSurplus(refused) ? [] : own.filter(({ isSent }) => isSent);
  const lastOrderAt = Math.max(...orders.map(({ changedAt }) => changedAt));
  return own.some(
    ({ record, changedAt }) =>
      hasNoOrder(record) && changedAt >= lastOrderAt && reasonOf(record) === reasonOf(refused),
  );
}

/** Notes why an order isn't sent. */
export function reportRefusal(
  journal: Journal,
  record: StrategyExecutionRecord,
  reason: CodedText,
  hasCard = true,
): void {
  const refused = refuse(record, reason);
  if (!isReported(journal.list(), refused)) journal.note(refused, { hasCard });
}
