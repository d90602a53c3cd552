import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import type {
  StrategyConsoleEvent,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';

const MAX_EVENTS = 400;
/** About 20 MB. */
const MAX_TOTAL_EVENTS = 40_000;

/** Returns the maximum length of each console, given their number. */
export function consoleLengthFor(consoles: number): number {
  return Math.min(MAX_EVENTS, Math.ceil(MAX_TOTAL_EVENTS / consoles));
}

export type NewEvent = Pick<StrategyConsoleEvent, 'level' | 'label' | 'message' | 'details'>;

/** Returns the console with the new events, limited to the newest. */
export function appendEvents(
  events: StrategyConsoleEvent[],
  added: NewEvent[],
  strategy: ClientStrategyDocument,
  context: StrategyContext,
  maxEvents: number,
): StrategyConsoleEvent[] {
  if (added.length === 0) return events;
  const timestamp = context.runtime.generatedAt;
  const timestampEt = context.schedule.currentTimeEt;
  const { symbol } = context;
  const { id: strategyId, name: strategyName = strategyId } = strategy;
  const first = events.length + 1;
  const complete = added.map((event, index) => ({
    id: `${strategyId}:${symbol}:${timestamp}:${first + index}`,
    timestamp,
    timestampEt,
    strategyId,
    strategyName,
    symbol,
    ...event,
  }));
  const all = [...events, ...complete];
  return all.length > maxEvents ? all.slice(-maxEvents) : all;
}

/** Describes an evaluation from its start to its result. */
export function evaluationEvents(
  { id, name = id }: ClientStrategyDocument,
  context: StrategyContext,
  schedule: StrategySchedule,
  report: StrategyEvaluationReport,
  stateBefore: Record<string, unknown>,
  changedKeys: readonly string[],
): NewEvent[] {
  const { result, logs, error, durationMs, nextState } = report;
  const { reason, currentTriggerKey: trigger, activePhase, currentTimeEt } = schedule;
  const isScheduled = schedule.mode === 'scheduled';
  const events: NewEvent[] = [
    {
      level: 'info',
      label: 'EVAL',
      message: `Evaluating ${name} on ${context.symbol}${isScheduled ? ` (${reason})` : ''}.`,
      details: {
        price: context.realtime.price ?? context.price,
        vwap: context.vwap,
        latestBarTime: context.latestBar?.date ?? null,
        schedule: isScheduled ? { reason, trigger, activePhase, currentTimeEt } : null,
        durationMs,
      },
    },
  ];
  for (const { level, message, context: details } of logs) {
    if (typeof message !== 'string') continue;
    if (level === 'info' || level === 'warn' || level === 'error') {
      events.push({ level, label: 'LOG', message, details });
    }
  }
  if (error !== undefined) events.push({ level: 'error', label: 'ERROR', message: error });

  if (changedKeys.length > 0) {
    const message = 'Strategy state updated.';
    const changes = changedKeys.map((key) => {
      return [key, { from: stateBefore[key] ?? null, to: nextState[key] ?? null }] as const;
    });
    events.push({ level: 'state', label: 'STATE', message, details: Object.fromEntries(changes) });
  }

  const { matched, summary, signal, entry = null, stop = null, target = null, debug } = result;
  events.push({
    level: matched ? 'match' : 'skip',
    label: matched ? 'MATCH' : 'SKIP',
    message: summary,
    details: { signal, entry, stop, target, debug: debug ?? null },
  });
  return events;
}
