import { useEffect, useMemo } from 'react';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { sortStrategiesByUpdatedAt } from '../../../shared/client-strategy-versions';
import type { RunScopeOptions } from '../../../shared/run-scope';
import {
  copilotAlertToStrategyDocument,
  loadCopilotAlerts,
  subscribeCopilotAlerts,
} from '../../foundation/copilot';
import { useStore } from '../../foundation/store';
import {
  pullClientStrategies,
  readClientStrategyDocuments,
  subscribeClientStrategyDocuments,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import type { StrategySubscriptionPair } from '../types';
import { getStrategySubscriptionPairs, subscriptionPairsKey } from './subscription-pairs';

/** How soon a strategy that was edited on the server runs in its new version. */
const PULL_EVERY_MS = 60_000;

/** Returns the previous list if the same bars are needed, so that they aren't loaded again. */
function findPairs(
  before: StrategySubscriptionPair[],
  documents: ClientStrategyDocument[],
  scope: RunScopeOptions,
): StrategySubscriptionPair[] {
  const pairs = getStrategySubscriptionPairs(documents, scope);
  return subscriptionPairsKey(pairs) === subscriptionPairsKey(before) ? before : pairs;
}

/** Follows the stored strategies and alerts, and finds which live bars they need. */
export function useStrategySources({ strategies, list }: Desk): void {
  useEffect(() => {
    const readDocuments = () =>
      strategies.set({ documents: sortStrategiesByUpdatedAt(readClientStrategyDocuments()) });
    const readAlerts = () => strategies.set({ alerts: loadCopilotAlerts() });
    readDocuments();
    readAlerts();
    // If the browser has no room to store them, this is the only way to get them.
    const pull = async () => {
      const documents = await pullClientStrategies();
      const isNew = JSON.stringify(documents) !== JSON.stringify(strategies.get().documents);
      if (isNew) strategies.set({ documents });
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

  const documents = useStore(strategies, (state) => state.documents);
  const alerts = useStore(strategies, (state) => state.alerts);
  const watchlistSymbols = useStore(list, (state) => state.symbols);
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  const scope = useMemo(
    () => ({ watchlistSymbols, selectedSymbol }),
    [watchlistSymbols, selectedSymbol],
  );

  useEffect(() => {
    const all = [...documents, ...alerts.map(copilotAlertToStrategyDocument)];
    strategies.set(({ strategyPairs }) => ({
      strategyPairs: findPairs(strategyPairs, all, scope),
    }));
  }, [strategies, documents, alerts, scope]);
}
