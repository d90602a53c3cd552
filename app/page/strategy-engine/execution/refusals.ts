/** Why an order that needs no approval isn't sent. */
import { etDateOf } from '../../../shared/market-time';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type {
  StrategyExecutionRecord,
  StrategyOrderIntent,
} from '../../../shared/strategy-executions';
import { moneyText, type SafetyInput } from '../safety/checks';
import { buildPreLiveSafetyReport, findBlockers } from '../safety/safety-report';
import { strategySymbolKey } from './records';

export interface Refusal {
  reason: string;
  /** Whether the user gets a card, because nothing else on the screen shows the reason. */
  needsCard: boolean;
}

export const unclearExit: Refusal = {
  reason: "Order not sent. The strategy's action describes no valid order.",
  needsCard: true,
};

/** An entry at a set time is meant for that time's price, so it isn't sent later. An exit is. */
export const lateEntry: Refusal = {
  reason: 'The strategy ran after its set time, which is too late for an entry.',
  needsCard: true,
};

/** They refuse every entry until the user does something about them. */
const lastingBlockers: readonly string[] = [
  'strategy-symbol-mismatch',
  'risk-no-stop-loss',
  'risk-invalid-cash',
  'risk-cash-exceeds-buying-power',
  'risk-max-daily-loss-required',
  'risk-max-trades-required',
  'risk-daily-loss-unknown',
];

export function tooLittleCash(
  { symbol, referencePrice }: StrategyOrderIntent,
  cash: number,
): Refusal {
  const [amount, price] = [moneyText(cash), moneyText(referencePrice)];
  const reason = `Order not sent. The position cash of ${amount} doesn't buy one ${symbol} at ${price}.`;
  return { reason, needsCard: true };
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
  if (blockers.length > 0) {
    const titles = blockers.map(({ title }) => title).join(', ');
    return {
      reason: `Pre-Live Safety Center blocked LIVE submission: ${titles}`,
      needsCard: isExit || blockers.some(({ id }) => lastingBlockers.includes(id)),
    };
  }
  return null;
}

/**
 * A strategy may match on every tick, so each reason is logged once until an order goes out.
 * Otherwise the day's log would soon be too long to load.
 */
export function createRefusalLog(now: () => number) {
  const known = new Map<string, Set<string>>();
  return {
    /** Remembers the reason and returns whether it is new. */
    note(record: StrategyExecutionRecord, reason: string): boolean {
      const place = strategySymbolKey(record);
      const reasons = known.get(place) ?? new Set();
      const { position, payload } = record;
      // The average cost identifies the position: a refused exit from another one is reported
      // again.
      const details = [etDateOf(now()), payload.intent, position?.averageCost];
      const key = [...details, reason.replace(/\b\d+s\b/, '')].join(' ');
      const isNew = !reasons.has(key);
      known.set(place, reasons.add(key));
      return isNew;
    },
    forget: (record: StrategyExecutionRecord) => void known.delete(strategySymbolKey(record)),
  };
}
