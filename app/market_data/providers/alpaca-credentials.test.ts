/*
 * Checks where the Alpaca keys come from, how long keys from the document are reused and which
 * field names are accepted. The first two cases inject `readDocument` as a mock, so they can count
 * the reads, while the last one sends the real reader to a server that it starts itself. Settings
 * are looked up at each call, so a case can change them between two calls on the same credentials
 * object.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startCloudStandIn } from '../../../stand-ins/cloud';
import { createAlpacaCredentials, readCredentials } from './alpaca-credentials';
import { readAlpacaDocument } from './alpaca-credentials-document';

const settings = [
  'ALPACA_MARKET_DATA_API_KEY_ID',
  'ALPACA_DATA_API_KEY_ID',
  'ALPACA_MARKET_DATA_API_SECRET_KEY',
  'ALPACA_DATA_API_SECRET_KEY',
  'ALPACA_MARKET_DATA_BASE_URL',
  'ALPACA_MARKET_DATA_FEED',
  'ALPACA_MARKET_DATA_ADJUSTMENT',
  'ALPACA_MARKET_DATA_FIRESTORE_DOC',
  'ALPACA_MARKET_DATA_FIRESTORE_ENABLED',
  'ALPACA_MARKET_DATA_SECRET_CACHE_MS',
  'FIREBASE_SERVICE_ACCOUNT_JSON',
  'FIREBASE_SERVICE_ACCOUNT_FILE',
  'GOOGLE_APPLICATION_CREDENTIALS',
  'FIREBASE_PROJECT_ID',
  'VITE_FIREBASE_PROJECT_ID',
];
// Blanking these settings keeps values from the developer's own shell out of the results. An empty
// value counts as unset, so the defaults apply, such as 300000 ms for the cache.
beforeEach(() => settings.forEach((name) => vi.stubEnv(name, '')));
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const keys = { apiKeyId: 'id', apiSecretKey: 'secret' };
const defaults = { baseUrl: 'https://data.example', feed: 'iex', adjustment: 'raw' };

it('prefers the keys in the environment to those in the document', async () => {
  const readDocument = vi.fn(async () => ({ ...keys, feed: ' SIP ' }));
  const credentials = createAlpacaCredentials({ readDocument });
  expect(credentials.describe().configured).toBe(false);
  // An id without a secret isn't enough, so the source stays `firestore` and the document's `id`
  // is returned rather than `mine`.
  vi.stubEnv('ALPACA_DATA_API_KEY_ID', 'mine');
  vi.stubEnv('ALPACA_MARKET_DATA_FIRESTORE_ENABLED', 'Yes');
  expect(credentials.describe()).toMatchObject({ configured: true, source: 'firestore' });
  expect(await credentials.getCredentials()).toMatchObject({ apiKeyId: 'id', feed: 'sip' });

  vi.stubEnv('ALPACA_MARKET_DATA_API_SECRET_KEY', 'also mine');
  vi.stubEnv('ALPACA_MARKET_DATA_BASE_URL', 'http://127.0.0.1:1/');
  expect(credentials.describe().source).toBe('env');
  // Nothing from the document is mixed in: the feed is the default `iex`, not the document's
  // `sip`. The id and the secret may be set under differently prefixed names, as they are here.
  expect(await credentials.getCredentials()).toEqual({
    apiKeyId: 'mine',
    apiSecretKey: 'also mine',
    baseUrl: 'http://127.0.0.1:1',
    feed: 'iex',
    adjustment: 'split',
    source: 'env',
  });
  expect(readDocument).toHaveBeenCalledOnce();
});

it('shares one read among concurrent calls, and reads again after expiry or a failure', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let time = 0;
  const readDocument = vi.fn(async () => keys as typeof keys | null);
  const credentials = createAlpacaCredentials({ readDocument, now: () => time });
  const ask = () => credentials.getCredentials();
  // Applies to the first read only; later reads resolve with `keys`.
  readDocument.mockResolvedValueOnce(null);
  const missing = 'credentials document not found: serverConfig/alpacaMarketData';
  await Promise.all([ask(), ask()].map((answer) => expect(answer).rejects.toThrow(missing)));
  expect(readDocument).toHaveBeenCalledTimes(1);
  // The failed read was neither cached nor kept as pending, so these two calls start one new read
  // between them.
  await Promise.all([ask(), ask()]);
  // After 240000 ms the keys are still within the default 300000 ms; two more minutes make 360000
  // ms and force the third read.
  time += 4 * 60_000;
  await ask();
  expect(readDocument).toHaveBeenCalledTimes(2);
  time += 2 * 60_000;
  await ask();
  expect(readDocument).toHaveBeenCalledTimes(3);
  // The clock stands still here, so only the changed setting can cause the fourth read.
  vi.stubEnv('ALPACA_MARKET_DATA_SECRET_CACHE_MS', '0');
  await ask();
  expect(readDocument).toHaveBeenCalledTimes(4);
});

it('finds the keys under all of their field names', () => {
  const nested = { alpaca: { keyId: ' id ', secretKey: 'secret', feed: 'SIP' } };
  const expected = { ...keys, ...defaults, source: 'firestore' };
  expect(readCredentials(nested, defaults)).toEqual({ ...expected, feed: 'sip' });
  const old = { apiKey: 'id', secret: 'secret', marketDataBaseUrl: 'https://other.example//' };
  expect(readCredentials(old, defaults)).toEqual({ ...expected, baseUrl: 'https://other.example' });
  expect(() => readCredentials({ apiKey: 'id' }, defaults)).toThrow(
    'missing apiKeyId/apiSecretKey',
  );
  expect(() => readCredentials({ ...keys, enabled: false }, defaults)).toThrow('are disabled');
});

it('reads the document with a service account', async () => {
  const cloud = await startCloudStandIn();
  try {
    vi.stubEnv('FIREBASE_SERVICE_ACCOUNT_JSON', JSON.stringify(cloud.serviceAccount));
    vi.stubEnv('ALPACA_MARKET_DATA_FIRESTORE_DOC', '/serverConfig/alpacaMarketData/');
    const credentials = createAlpacaCredentials({
      readDocument: (config) => readAlpacaDocument(config, cloud.url),
    });
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // The document doesn't exist yet. The same credentials object must find it once it is written,
    // without being created anew.
    await expect(credentials.getCredentials()).rejects.toThrow('not found');
    const alpaca = { ...keys, dataBaseUrl: 'https://data.example' };
    cloud.writeDocument('serverConfig/alpacaMarketData', { enabled: true, revision: 3, alpaca });
    expect(await credentials.getCredentials()).toMatchObject({
      ...keys,
      baseUrl: 'https://data.example',
    });
  } finally {
    // Runs after a failed expectation too, so the server doesn't outlive the case.
    await cloud.stop();
  }
});
