import { useEffect } from 'react';
import { sortStrategiesByUpdatedAt } from '../../../shared/client-strategy-versions';
import { ApiRequestError, requestErrorText } from '../../foundation/api';
import {
  copilotAlertToStrategyDocument,
  loadCopilotAlerts,
  subscribeCopilotAlerts,
} from '../../foundation/copilot';
import { createLogger } from '../../foundation/logger';
import { useStore } from '../../foundation/store';
import {
  planStrategies,
  pullClientStrategies,
  readClientStrategyDocuments,
  subscribeClientStrategyDocuments,
  type StrategyPlan,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import type { StrategySubscriptionPair } from '../types';
import { getStrategySubscriptionPairs, subscriptionPairsKey } from './subscription-pairs';
import { useStrategyPlans } from './use-strategy-plans';

const logger = createLogger('ClientStrategyStore');

/** How soon a strategy that was edited on the server runs in its new version. */
const PULL_EVERY_MS = 60_000;

/** Returns the selected symbol while only the chart follows it, in longer bars than other panels read. */
function useSymbolWithoutMinutes({ list, chart, connection }: Desk): string | null {
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const barSize = useStore(chart, ({ shown, barSize: chosen }) => shown?.barSize ?? chosen);
  const isLive = useStore(connection, isFeedLive);
  return isLive && barSize !== '1 min' ? symbol : null;
}

/** Returns the previous list if the same bars are needed, so that they aren't loaded again. */
function findPairs(
  before: StrategySubscriptionPair[],
  plans: readonly StrategyPlan[],
  symbol: string | null,
): StrategySubscriptionPair[] {
  const pairs = getStrategySubscriptionPairs(plans);
  // Every strategy reads one-minute bars.
  const isFollowed = pairs.some((pair) => pair.symbol === symbol);
  if (symbol && !isFollowed) pairs.push({ symbol, barSize: '1 min' });
  return subscriptionPairsKey(pairs) === subscriptionPairsKey(before) ? before : pairs;
}

/** Follows the stored strategies and alerts, and finds which live bars they need. */
export function useStrategySources(desk: Desk): void {
  const { strategies } = desk;
  useEffect(() => {
    const readDocuments = () =>
      strategies.set({ documents: sortStrategiesByUpdatedAt(readClientStrategyDocuments()) });
    const readAlerts = () => strategies.set({ alerts: loadCopilotAlerts() });
    readDocuments();
    readAlerts();
    // If the browser has no room to store them, this is the only way to get them.
    const pull = async () => {
      try {
        const documents = await pullClientStrategies();
        const isNew = JSON.stringify(documents) !== JSON.stringify(strategies.get().documents);
        strategies.set({ isPulled: true, documentsError: null, ...(isNew && { documents }) });
      } catch (error) {
        logger.warn('Pull from server failed:', error);
        // A server that doesn't answer is reported elsewhere.
        if (!(error instanceof ApiRequestError) || error.status === null) return;
        strategies.set({ documentsError: requestErrorText(error, '') });
      }
    };
    void pull();
    const timer = setInterval(() => void pull(), PULL_EVERY_MS);
    const stops = [
      subscribeClientStrategyDocuments(readDocuments),
      subscribeCopilotAlerts(readAlerts),
    ];
    return () => {
      clearInterval(timer);
      stops.forEach((stop) => stop());
    };
  }, [strategies]);

  const plans = useStrategyPlans(desk);
  const isHere = useStore(strategies, ({ place }) => place === 'here');
  const alerts = useStore(strategies, (state) => state.alerts);
  const symbol = useSymbolWithoutMinutes(desk);
  useEffect(() => {
    const alertPlans = planStrategies(alerts.map(copilotAlertToStrategyDocument));
    const all = isHere ? [...plans, ...alertPlans] : alertPlans;
    strategies.set(({ strategyPairs }) => ({
      strategyPairs: findPairs(strategyPairs, all, symbol),
    }));
  }, [strategies, plans, isHere, alerts, symbol]);
}
