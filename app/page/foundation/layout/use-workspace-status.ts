/*
 * Combines two polled server reports, the live feed's health and the clock into display summaries
 * for the header and the drawer.
 */
import { tradingApi } from '../api';
import { useI18n } from '../i18n';
import { useFeedHealth } from '../live';
import {
  summarizeAccountMode,
  summarizeBrokerStatus,
  summarizeMarketDataStatus,
  summarizeMarketFeed,
  summarizeMarketSession,
} from '../readouts';
import { usePolled } from './use-polled';

export type WorkspaceStatus = ReturnType<typeof useWorkspaceStatus>;

/** Returns the status of everything that trading depends on. */
export function useWorkspaceStatus(now: Date) {
  const { t } = useI18n();
  // The API function is passed as it is, because an inline arrow would be new on each render and
  // restart the polling.
  const broker = usePolled(tradingApi.getBrokerStatus, 'Unable to read broker status.');
  const market = usePolled(tradingApi.getMarketDataProviders, 'Unable to read market data status.');
  const marketData = summarizeMarketDataStatus(market.report, market.error, t);
  // Opens a socket connection, so this whole hook belongs in one place, with its result passed
  // down.
  const feedHealth = useFeedHealth();
  return {
    broker: summarizeBrokerStatus(broker.report, broker.error, t),
    account: summarizeAccountMode(broker.report, broker.error, t),
    marketData,
    marketFeed: summarizeMarketFeed(market.report, marketData, t, feedHealth),
    marketSession: summarizeMarketSession(now, t),
    isPythonMissing: market.report?.isPythonMissing ?? false,
  };
}
