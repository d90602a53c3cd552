import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { CopilotAlert } from './alert-store';

/** Returns the strategy that the engine evaluates for an alert. It notifies and never trades. */
export function copilotAlertToStrategyDocument(alert: CopilotAlert): ClientStrategyDocument {
  const { symbol, triggerSummary, requiredConditions } = alert;
  return {
    id: `copilot_alert_strategy_${alert.id}`,
    name: alert.title || `${symbol} Copilot Alert`,
    summary: triggerSummary,
    explanation: triggerSummary,
    plainLanguageExplanation: triggerSummary,
    prompt: alert.sourceMessage || triggerSummary,
    symbols: symbol ? [symbol] : [],
    status: alert.status === 'active' ? 'active' : 'paused',
    code: alert.code,
    definition: {
      thesis: triggerSummary,
      executionMode: 'alert',
      initialCash: 0,
      parameters: [],
      trigger: {
        summary: triggerSummary,
        expression: requiredConditions.join(' && '),
        evaluationTime: alert.timeframe || '1 min',
      },
      entry: {
        enabled: false,
        summary: 'Informational alert only.',
        side: 'buy',
        orderType: 'market',
        quantityMode: 'fixed_shares',
        priceReference: 'market',
      },
      takeProfit: null,
      stopLoss: null,
      holdingPeriod: {
        mode: 'intraday_time',
        description: 'One-shot alert.',
        allowOvernight: false,
      },
      notes: [
        'Created by AI Copilot.',
        'Informational alert only; no order routing.',
        ...alert.idealConditions.map((condition) => `Ideal: ${condition}`),
      ],
    },
    review: {
      overview: triggerSummary,
      trigger: requiredConditions.join('\n'),
      entry: 'No trade entry. Alert only.',
      exit: 'The alert ends when it fires.',
      risk: 'Informational only.',
      notes: alert.warnings,
    },
    createdAt: alert.createdAt,
    updatedAt: alert.updatedAt,
    version: 1,
  };
}
