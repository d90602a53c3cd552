/*
 * Builds a provider's status report from its own description and the lists of what it found
 * missing. Omitted lists count as empty, so a provider that passes none is reported as available.
 */
import type { MarketDataProviderSelfReport } from '../../shared/market-data-providers';
import type { MarketDataProvider } from '../types';

type Missing = Pick<MarketDataProviderSelfReport, 'missingCredentials' | 'missingFiles'>;

/** A provider is available if it lacks nothing. */
export function reportOn(
  { id, label, capabilities, dataMode, dataDelay }: MarketDataProvider,
  { missingCredentials = [], missingFiles = [] }: Partial<Missing> = {},
): MarketDataProviderSelfReport {
  const available = missingCredentials.length + missingFiles.length === 0;
  const own = { provider: id, label, available, capabilities, dataMode, dataDelay };
  return { ...own, missingCredentials, missingFiles };
}
