/** Why an order that needs no approval isn't sent. */
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { SafetyInput } from '../safety/checks';
import { buildPreLiveSafetyReport, findBlockers, needsUser } from '../safety/safety-report';
import { explain, strategySymbolKey } from './records';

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

/**
 * A strategy may match on every tick, so each reason is logged once until an order goes out, whatever
 * its figures. Otherwise the day's log would soon be too long to load.
 */
export function createRefusalLog(now: () => number) {
  const known = new Map<string, Set<string>>();
  return {
    /** Remembers the record's reason and returns whether it is new. */
    note(record: StrategyExecutionRecord): boolean {
      const place = strategySymbolKey(record);
      const reasons = known.get(place) ?? new Set();
      const { position, payload, error } = record;
      // The average cost identifies the position: a refused exit from another one is reported
      // again.
      const details = [etDateOf(now()), payload.intent, position?.averageCost];
      const key = [...details, error?.replace(/\d[\d.,]*/g, '')].join(' ');
      const isNew = !reasons.has(key);
      known.set(place, reasons.add(key));
      return isNew;
    },
    forget: (record: StrategyExecutionRecord) => void known.delete(strategySymbolKey(record)),
  };
}

export type RefusalLog = ReturnType<typeof createRefusalLog>;
