/*
 * Fetches historical bars by combining two collaborators: the credentials object supplies the
 * keys, and the injected fetcher runs the helper script with them. Each request gets the keys
 * first and starts the script only if that succeeds. The health report uses the same credentials
 * object but looks only at its settings, so it reads no document.
 */
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import { normalizeBarSize } from '../../shared/bar-sizes';
import type { MarketDataCapability } from '../../shared/market-data-providers';
import type { MarketDataProvider } from '../types';
import { createAlpacaCredentials, type AlpacaCredentials } from './alpaca-credentials';
import { readAlpacaDataConfig } from './config';
import type { HistoricalFetcher } from './historical-fetcher';
import { reportOn } from './self-report';

/** Alpaca's market data, read with the app's own keys. Historical bars only. */
export class AlpacaHistoricalDataProvider implements MarketDataProvider {
  readonly id = 'alpaca';
  readonly label = 'Alpaca';
  readonly capabilities: MarketDataCapability[] = ['historical'];
  readonly dataMode = 'historical';
  /**
   * Evaluated once per instance, unlike the keys, which are looked up at each request. A changed
   * delay shows only in a new provider.
   */
  readonly dataDelay = readAlpacaDataConfig().delaySeconds;

  constructor(
    private readonly fetchBars: HistoricalFetcher,
    private readonly credentials: AlpacaCredentials = createAlpacaCredentials(),
  ) {}

  health() {
    const { configured, source, firestoreDoc } = this.credentials.describe();
    const missingCredentials = configured ? [] : ['app-owned Alpaca market data credentials'];
    return {
      ...reportOn(this, { missingCredentials }),
      credentialSource: source,
      /** Path of the Firestore document with the keys, used if the environment has none. */
      credentialDoc: firestoreDoc,
      realtime: false,
    };
  }

  async getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<ProviderBarsPayload> {
    // Rejects if the keys are missing or disabled, so the script isn't started without them.
    const keys = await this.credentials.getCredentials();
    return this.fetchBars(
      { ...request, barSize: normalizeBarSize(request.barSize) },
      {
        providerId: this.id,
        signal,
        extraEnv: {
          ALPACA_MARKET_DATA_API_KEY_ID: keys.apiKeyId,
          ALPACA_MARKET_DATA_API_SECRET_KEY: keys.apiSecretKey,
          ALPACA_MARKET_DATA_BASE_URL: keys.baseUrl,
          ALPACA_MARKET_DATA_FEED: keys.feed,
          ALPACA_MARKET_DATA_ADJUSTMENT: keys.adjustment,
        },
      },
    );
  }
}
