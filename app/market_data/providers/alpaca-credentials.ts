/**
 * The app's own keys for Alpaca's market data, from the environment or else from Firestore. They
 * stay in memory and are passed only to the helper script that needs them.
 */
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { isRecent } from '../../shared/recency';
import { readAlpacaDocument, type PlainDocument } from './alpaca-credentials-document';
import { readAlpacaDataConfig, type AlpacaDataConfig } from './config';

const logger = createLogger('MarketData');

export interface AlpacaDataCredentials {
  apiKeyId: string;
  apiSecretKey: string;
  baseUrl: string;
  feed: string;
  adjustment: string;
  source: 'env' | 'firestore';
}

export interface AlpacaCredentialsOptions {
  readDocument?: (config: AlpacaDataConfig) => Promise<PlainDocument | null>;
  now?: () => number;
}

/**
 * Each call creates a separate cache and pending read, so callers share reads only if they share
 * the returned object. Its methods read the settings afresh, so keys added to the environment
 * later take precedence at once, even over cached ones.
 */
export function createAlpacaCredentials({
  readDocument = readAlpacaDocument,
  now = Date.now,
}: AlpacaCredentialsOptions = {}) {
  let cached: { credentials: AlpacaDataCredentials; since: number } | null = null;
  // Set while a read is under way. It is cleared on success and on failure, so a later call never
  // receives an old rejection.
  let pendingRead: Promise<AlpacaDataCredentials> | null = null;

  async function readAndCache(config: AlpacaDataConfig): Promise<AlpacaDataCredentials> {
    try {
      const document = await readDocument(config);
      if (!document) {
        throw new Error(
          `App Alpaca market data credentials document not found: ${config.documentPath}`,
        );
      }
      const credentials = readCredentials(document, config);
      // The time is taken after the read, so a slow answer doesn't use up part of the cache time.
      cached = { credentials, since: now() };
      return credentials;
    } catch (error) {
      const reason = errorMessage(error, 'unknown reason');
      logger.warn('Failed to load app Alpaca credentials:', reason);
      // Passed on so that every caller waiting for this read is rejected; the log entry is written
      // once for all of them.
      throw error;
    } finally {
      pendingRead = null;
    }
  }

  return {
    /** Checks only the settings, so an invalid document isn't noticed until it is used. */
    describe() {
      const config = readAlpacaDataConfig();
      const hasKeys = Boolean(config.apiKeyId && config.apiSecretKey);
      return {
        configured: hasKeys || config.isDocumentConfigured,
        source: hasKeys ? ('env' as const) : ('firestore' as const),
        firestoreDoc: config.documentPath,
      };
    },

    /** Concurrent calls share one read. */
    async getCredentials(): Promise<AlpacaDataCredentials> {
      const config = readAlpacaDataConfig();
      const { apiKeyId, apiSecretKey, baseUrl, feed, adjustment } = config;
      if (apiKeyId && apiSecretKey) {
        return normalize({ apiKeyId, apiSecretKey, baseUrl, feed, adjustment, source: 'env' });
      }
      // The current `cacheMs` decides, so a changed setting also applies to keys cached earlier.
      // Expired keys aren't a fallback: if the new read fails, the call fails.
      if (cached && isRecent(cached.since, config.cacheMs, now())) return cached.credentials;
      return (pendingRead ??= readAndCache(config));
    },
  };
}

export type AlpacaCredentials = ReturnType<typeof createAlpacaCredentials>;

function normalize(credentials: AlpacaDataCredentials): AlpacaDataCredentials {
  return {
    ...credentials,
    baseUrl: credentials.baseUrl.replace(/\/+$/, ''),
    feed: credentials.feed.toLowerCase(),
    adjustment: credentials.adjustment.toLowerCase(),
  };
}

/**
 * The document's format has changed over time, so each field is looked up under all of its names.
 */
export function readCredentials(
  document: PlainDocument,
  defaults: Pick<AlpacaDataConfig, 'baseUrl' | 'feed' | 'adjustment'>,
): AlpacaDataCredentials {
  // Only the booleans count. A document without either field is enabled.
  if (document['enabled'] === false || document['disabled'] === true) {
    throw new Error('App Alpaca market data credentials are disabled.');
  }
  const inner = document['alpaca'];
  const nested = typeof inner === 'object' ? inner : {};
  // Returns the first usable text, trying the top-level names in order before the nested ones.
  // Blank texts and values of other types are passed over: with `{ apiKey: ' ', alpaca: { keyId:
  // 'id' } }` the id is `id`. Returns an empty string if nothing is found.
  const find = (names: string[], nestedNames: string[]): string =>
    [...names.map((name) => document[name]), ...nestedNames.map((name) => nested[name])]
      .map((value) => (typeof value === 'string' ? value.trim() : ''))
      .find(Boolean) ?? '';

  const apiKeyId = find(['apiKeyId', 'keyId', 'apiKey'], ['apiKeyId', 'keyId']);
  const apiSecretKey = find(
    ['apiSecretKey', 'secretKey', 'apiSecret', 'secret'],
    ['apiSecretKey', 'secretKey'],
  );
  // Id and secret are looked up independently, so one may be at the top level and the other
  // nested, but both must be there. The remaining fields fall back to the defaults.
  if (!apiKeyId || !apiSecretKey) {
    throw new Error('App Alpaca market data credentials are missing apiKeyId/apiSecretKey.');
  }
  const baseUrl = find(['dataBaseUrl', 'marketDataBaseUrl', 'baseUrl'], ['dataBaseUrl']);
  return normalize({
    apiKeyId,
    apiSecretKey,
    baseUrl: baseUrl || defaults.baseUrl,
    feed: find(['feed'], ['feed']) || defaults.feed,
    adjustment: find(['adjustment'], []) || defaults.adjustment,
    source: 'firestore',
  });
}
