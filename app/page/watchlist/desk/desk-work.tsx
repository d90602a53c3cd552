import { lazyPanel } from '../../foundation/ui';
import { useOrderNews } from '../broker/use-order-notices';
import { useBroker } from '../broker/use-broker';
import { useLivePositionPrices } from '../broker/use-live-position-prices';
import { useChartBars } from '../chart-data/use-chart-bars';
import { useComparisonBars } from '../chart-data/use-comparison-bars';
import { useLiveConnection } from '../connection/use-live-connection';
import { useRunningAnswers } from '../copilot-context/use-running-answers';
import { usePredictionTracking } from '../direction/use-prediction-tracking';
import { useStoredWatchlist } from '../list/use-stored-watchlist';
import { useBackgroundSnapshots } from '../quotes/use-background-snapshots';
import { useLiveQuotes } from '../quotes/use-live-quotes';
import { useStandingPrices } from '../quotes/use-standing-prices';
import type { Desk } from './desk';

/** Apart from the first script, which shows the prices: it compiles strategies. */
const StrategyWork = lazyPanel(
  async () => (await import('../strategies/strategy-work')).StrategyWork,
);

/**
 * Runs the desk's background work, each module after those it depends on. Renders nothing, so it may
 * subscribe to everything.
 */
export function DeskWork({ desk }: { desk: Desk }) {
  useLiveConnection(desk);
  useStoredWatchlist(desk);
  useBroker(desk);
  useOrderNews(desk);
  useLivePositionPrices(desk);
  useLiveQuotes(desk);
  useStandingPrices(desk);
  useBackgroundSnapshots(desk);
  useChartBars(desk);
  useComparisonBars(desk);
  usePredictionTracking(desk);
  useRunningAnswers(desk);
  return <StrategyWork desk={desk} />;
}
