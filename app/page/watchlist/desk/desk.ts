/**
 * State shared by the modules of the home screen: one store per topic, changed by functions that
 * take the desk. The hooks in `desk-work.tsx` do the background work. The desk lasts for one visit;
 * the next one starts from `view-choices.ts` and the browser's storage.
 */
import { createContext, use } from 'react';
import { resolveAiProviderPreference } from '../../foundation/agents';
import { createLiveSubscriptions } from '../../foundation/live';
import { createStore } from '../../foundation/store';
import { openStateMemory } from '../../strategy-engine';
import { readPredictions } from '../direction/prediction-store';
import { isRailStoredCollapsed, loadWatchlist } from '../list/stored-watchlist';
import {
  initialBroker,
  initialChart,
  initialComparison,
  initialConnection,
  initialDirection,
  initialNews,
  initialPanels,
  initialStrategies,
  type ChartState,
  type ComparisonState,
  type DirectionState,
  type PanelsState,
} from './states';
import { readViewChoices } from './view-choices';

export interface PriceSample {
  /** Milliseconds since 1970. */
  timestamp: number;
  price: number;
}

/** Reads the initial state from the browser's storage. Starts no background work. */
export function createDesk() {
  const provider = resolveAiProviderPreference({
    supported: ['codex', 'claude'],
    fallback: 'codex',
  }) as DirectionState['provider'];
  const choices = readViewChoices();
  return {
    list: createStore(loadWatchlist()),
    connection: createStore(initialConnection),
    chart: createStore<ChartState>({ ...initialChart, ...choices.chart }),
    comparison: createStore<ComparisonState>({ ...initialComparison, ...choices.comparison }),
    broker: createStore(initialBroker),
    strategies: createStore(initialStrategies),
    direction: createStore<DirectionState>({
      ...initialDirection,
      provider,
      predictions: readPredictions(),
    }),
    news: createStore(initialNews),
    panels: createStore<PanelsState>({
      ...initialPanels,
      ...choices.panels,
      isRailCollapsed: isRailStoredCollapsed(),
    }),
    /** Live-bar subscriptions, shared by all modules of the screen. */
    subscriptions: createLiveSubscriptions(),
    /** What strategies hold and remember. */
    strategyMemory: openStateMemory('client_strategy'),
    /** Prices of the last six minutes by symbol, oldest first. Mutated in place. */
    recentPrices: new Map<string, PriceSample[]>(),
  };
}

export type Desk = ReturnType<typeof createDesk>;

export const DeskContext = createContext<Desk | null>(null);

/** The desk of the home screen around the calling component. */
export function useDesk(): Desk {
  const desk = use(DeskContext);
  if (!desk) throw new Error('This belongs on the watchlist screen.');
  return desk;
}
