/**
 * State shared by the modules of the home screen: one store per topic, changed by functions that
 * take the desk. The hooks in `desk-work.tsx` do the background work. The desk lasts for one visit;
 * the next one starts from `view-choices.ts` and the browser's storage.
 */
import { createContext, use } from 'react';
import { resolveAiProviderPreference } from '../../foundation/agents';
import { createLiveSubscriptions, type LiveSubscriptions } from '../../foundation/live';
import { createStore, type Store } from '../../foundation/store';
import { openStateMemory, type StateMemory } from '../../strategy-engine';
import { readPredictions } from '../direction/prediction-store';
import { isRailStoredCollapsed, loadWatchlist } from '../list/stored-watchlist';
import {
  initialBroker,
  initialChart,
  initialComparison,
  initialConnection,
  initialNews,
  initialPanels,
  initialStrategies,
  type BrokerState,
  type ChartState,
  type ComparisonState,
  type ConnectionState,
  type DirectionState,
  type ListState,
  type NewsState,
  type PanelsState,
  type StrategiesState,
} from './states';
import { readViewChoices } from './view-choices';

export interface PriceSample {
  /** Milliseconds since 1970. */
  timestamp: number;
  price: number;
}

export interface Desk {
  list: Store<ListState>;
  connection: Store<ConnectionState>;
  chart: Store<ChartState>;
  comparison: Store<ComparisonState>;
  broker: Store<BrokerState>;
  strategies: Store<StrategiesState>;
  direction: Store<DirectionState>;
  news: Store<NewsState>;
  panels: Store<PanelsState>;
  /** Live-bar subscriptions, shared by all modules of the screen. */
  subscriptions: LiveSubscriptions;
  /** What strategies hold and remember. */
  strategyMemory: StateMemory;
  /** Prices of the last six minutes by symbol, oldest first. Mutated in place. */
  recentPrices: Map<string, PriceSample[]>;
}

/** Reads the initial state from the browser's storage. Starts no background work. */
export function createDesk(): Desk {
  const provider = resolveAiProviderPreference({
    supported: ['codex', 'claude'],
    fallback: 'codex',
  }) as DirectionState['provider'];
  const choices = readViewChoices();
  return {
    list: createStore(loadWatchlist()),
    connection: createStore(initialConnection),
    chart: createStore({ ...initialChart, ...choices.chart }),
    comparison: createStore({ ...initialComparison, ...choices.comparison }),
    broker: createStore(initialBroker),
    strategies: createStore(initialStrategies),
    direction: createStore<DirectionState>({
      provider,
      horizonMinutes: 5,
      targetPercent: '0.5',
      isLoading: false,
      failure: null,
      predictions: readPredictions(),
    }),
    news: createStore(initialNews),
    panels: createStore({
      ...initialPanels,
      ...choices.panels,
      isRailCollapsed: isRailStoredCollapsed(),
    }),
    subscriptions: createLiveSubscriptions(),
    strategyMemory: openStateMemory('client_strategy'),
    recentPrices: new Map(),
  };
}

export const DeskContext = createContext<Desk | null>(null);

/** The desk of the home screen around the calling component. */
export function useDesk(): Desk {
  const desk = use(DeskContext);
  if (!desk) throw new Error('This belongs on the watchlist screen.');
  return desk;
}
