/**
 * Entries of the day's signal log about strategies: their matches, and the outcome of their orders.
 */
import type {
  ClientStrategyEvaluation,
  StrategyEvaluationResult,
} from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import type { SignalDetails, SignalLogEntry } from '../../strategy-engine';

export type SignalEvent = [
  symbol: string,
  side: SignalLogEntry['side'],
  type: SignalLogEntry['type'],
  details: SignalDetails,
];

export function toSignalSide(signal: string | null | undefined): SignalLogEntry['side'] {
  if (signal === 'long') return 'LONG';
  return signal === 'short' ? 'SHORT' : 'NEUTRAL';
}

/** Alerts come before signals. A result without either is one event itself. */
function findEvents({ actions, signal, summary }: StrategyEvaluationResult) {
  const alerts = actions.filter(({ type }) => type === 'alert');
  const signals = actions.filter(({ type }) => type === 'signal');
  if (alerts.length + signals.length === 0) {
    return [{ type: signal ? 'STRATEGY_SIGNAL' : 'STRATEGY_ALERT', summary, signal } as const];
  }
  return [
    ...alerts.map((action) => ({ ...action, type: 'STRATEGY_ALERT' as const })),
    ...signals.map((action) => ({ ...action, type: 'STRATEGY_SIGNAL' as const })),
  ];
}

/** Empty if the strategy hasn't matched. */
export function describeMatch({
  strategy,
  context,
  report,
  evaluationKey,
}: ClientStrategyEvaluation): SignalEvent[] {
  if (!report?.ok || !report.result.matched) return [];
  const { result } = report;
  return findEvents(result).map(({ type, summary, signal }, index) => [
    context.symbol,
    toSignalSide(signal ?? result.signal),
    type,
    {
      entry: result.entry ?? undefined,
      stop: result.stop ?? undefined,
      tp1: result.target ?? undefined,
      vwap: context.vwap ?? undefined,
      source: 'CLIENT_STRATEGY',
      strategyId: strategy.id,
      strategyName: strategy.name,
      summary: summary || result.summary,
      dedupeKey: [strategy.id, context.symbol, evaluationKey, type, index].join(':'),
    },
  ]);
}

function summarize({ status, symbol, payload, error }: StrategyExecutionRecord): string {
  const order = `${payload.side.toUpperCase()} ${payload.quantity} ${symbol}`;
  switch (status) {
    case 'pending_manual':
      return `Manual approval required: ${order}.`;
    case 'live_submitted':
      return [`Live order submitted: ${order}.`, error].filter(Boolean).join(' ');
    case 'rejected':
      return `Manual strategy order rejected for ${symbol}.`;
    case 'expired':
      return error || 'Manual strategy signal expired at the end of the trading session.';
    case 'error':
      return error || `Strategy execution failed for ${symbol}.`;
    default:
      return `Strategy execution event for ${symbol}.`;
  }
}

export function describeExecution(
  record: StrategyExecutionRecord,
  vwap: number | null | undefined,
): SignalEvent {
  const { id, status, symbol, strategyId, strategyName, payload } = record;
  const { side, limitPrice, stopPrice, capturedPrice, stopLoss, takeProfit } = payload;
  return [
    symbol,
    side === 'buy' ? 'LONG' : 'SHORT',
    'STRATEGY_ALERT',
    {
      entry: limitPrice ?? stopPrice ?? capturedPrice ?? undefined,
      stop: stopLoss?.triggerPrice ?? undefined,
      tp1: takeProfit?.targetPrice ?? undefined,
      vwap: vwap ?? undefined,
      source: 'CLIENT_STRATEGY',
      strategyId,
      strategyName,
      summary: summarize(record),
      dedupeKey: `strategy-execution:${id}:${status}`,
    },
  ];
}
