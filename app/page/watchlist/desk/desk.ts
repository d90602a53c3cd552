/**
 * All that the modules of the home screen share. State lives in stores, one a topic; functions that
 * take the desk change them; the hooks that `desk-work.tsx` runs do what happens by itself. Of it,
 * only what `view-choices.ts` keeps outlives the screen.
 */
import { createContext, use } from 'react';
import { resolveAiProviderPreference } from '../../foundation/agents';
import { createLiveSubscriptions, type LiveSubscriptions } from '../../foundation/live';
import { createStore, type Store } from '../../foundation/store';
import { readPredictions } from '../direction/prediction-store';
import { isRailStoredCollapsed, loadWatchlist } from '../list/stored-watchlist';
import {
  newBroker,
  newChart,
  newComparison,
  newConnection,
  newNews,
  newPanels,
  newStrategies,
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
  /** Who wants which live bars. */
  subscriptions: LiveSubscriptions;
  /** The prices of the last six minutes by symbol, oldest first. Changes in place. */
  recentPrices: Map<string, PriceSample[]>;
}

/** Reads what the browser keeps, and starts nothing. */
export function createDesk(): Desk {
  const provider = resolveAiProviderPreference({
    supported: ['codex', 'claude'],
    fallback: 'codex',
  }) as DirectionState['provider'];
  const choices = readViewChoices();
  return {
    list: createStore(loadWatchlist()),
    connection: createStore(newConnection),
    chart: createStore({ ...newChart, ...choices.chart }),
    comparison: createStore({ ...newComparison, ...choices.comparison }),
    broker: createStore(newBroker),
    strategies: createStore(newStrategies),
    direction: createStore<DirectionState>({
      provider,
      horizonMinutes: 5,
      targetPercent: '0.5',
      isLoading: false,
      failure: null,
      predictions: readPredictions(),
    }),
    news: createStore(newNews),
    panels: createStore({
      ...newPanels,
      ...choices.panels,
      isRailCollapsed: isRailStoredCollapsed(),
    }),
    subscriptions: createLiveSubscriptions(),
    recentPrices: new Map(),
  };
}

export const DeskContext = createContext<Desk | null>(null);

/** For the panels of the screen. */
export function useDesk(): Desk {
  const desk = use(DeskContext);
  if (!desk) throw new Error('This belongs on the watchlist screen.');
  return desk;
}
