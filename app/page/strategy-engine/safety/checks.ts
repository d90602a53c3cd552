import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { safetyTexts } from '../../../shared/coded-texts';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import type { PreLiveRiskLimits } from './risk-limits';

/** The checks that can block an order. */
export type BlockerId = keyof typeof safetyTexts;

export type CheckCategory = 'broker' | 'market' | 'strategy' | 'risk' | 'orders';
export type CheckSeverity = 'pass' | 'info' | 'warning' | 'blocker';

/** One check that runs before a strategy may trade automatically. */
export interface PreLiveSafetyCheck {
  /** Starts with the category. */
  id: `${CheckCategory}-${string}`;
  category: CheckCategory;
  severity: CheckSeverity;
  title: string;
  detail: string;
  /** What the user should do. */
  action?: string;
}

/** Today's activity of all client strategies. */
export interface RiskRuntime {
  liveTradesToday: number;
  /** Negative for a loss; null while unknown. */
  strategyDailyPnlToday: number | null;
  /** Until the history has loaded, the trade count and P&L are incomplete. */
  executionHistoryLoaded: boolean;
  overlapCooldownSeconds: number;
}

export interface SafetyInput {
  strategy: ClientStrategyDocument;
  context: StrategyContext | null;
  run: ClientStrategyEvaluation | null;
  /** The order that is about to be sent. Without it, the report is a preview. */
  order?: StrategyOrderIntent;
  riskLimits: PreLiveRiskLimits | null;
  riskRuntime: RiskRuntime;
  /** Milliseconds since 1970. */
  now: number;
}

/** Yields the checks of one category, in order. */
export type CheckList = (input: SafetyInput) => Iterable<PreLiveSafetyCheck>;

function checkOf(severity: CheckSeverity) {
  return (
    id: PreLiveSafetyCheck['id'],
    title: string,
    detail: string,
    action?: string,
  ): PreLiveSafetyCheck => {
    const category = id.slice(0, id.indexOf('-')) as CheckCategory;
    return { id, category, severity, title, detail, ...(action && { action }) };
  };
}

export const pass = checkOf('pass');
export const info = checkOf('info');
export const warning = checkOf('warning');

/** Its title is the text of its id, since the user reads it in either language. */
export const blocker = (id: BlockerId, detail: string, action?: string) =>
  checkOf('blocker')(id, safetyTexts[id].en, detail, action);

export function isBlank(text: string | undefined): boolean {
  return !text?.trim();
}

/** Formats "1 bar" or "2 bars". */
export function countOf(count: number, word: string): string {
  return `${count} ${word}${count === 1 ? '' : 's'}`;
}
