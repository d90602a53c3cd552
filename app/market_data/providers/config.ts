/** Settings of the individual data providers. */
import { isPositiveInteger, readEnvNumber } from '../../platform/environment';

type Environment = NodeJS.ProcessEnv;

/** Read when the server starts. */
export function readHistoricalFetchConfig(env: Environment = process.env) {
  return {
    /** Limit for a whole fetch, with all its requests to the source. */
    timeoutMs: readEnvNumber(env['HISTORICAL_FETCH_TIMEOUT_MS'], 300_000, isPositiveInteger),
    /** Client ids for Interactive Brokers' API start above this number. */
    clientIdBase: readEnvNumber(env['IB_HISTORICAL_CLIENT_ID_BASE'], 7400),
    clientIdCount: readEnvNumber(env['IB_HISTORICAL_CLIENT_ID_POOL_SIZE'], 8, isPositiveInteger),
    /** Maximum number of concurrent fetches from Interactive Brokers. */
    ibConcurrency: Math.max(1, Math.floor(readEnvNumber(env['IB_HISTORICAL_CONCURRENCY'], 2))),
  };
}

/** Read when the server starts. */
export function readYahooConfig(env: Environment = process.env) {
  const isDelayed = env['YAHOO_FINANCE_DATA_MODE']?.trim().toLowerCase() === 'delayed';
  return {
    dataMode: isDelayed ? ('delayed' as const) : ('realtime' as const),
    delaySeconds: readEnvNumber(env['YAHOO_FINANCE_DATA_DELAY_SECONDS'], isDelayed ? 900 : 0),
  };
}

/** Read at each request to Yahoo's chart service. */
export function readYahooChartConfig(env: Environment = process.env) {
  const base =
    env['YAHOO_FINANCE_CHART_BASE'] || 'https://query1.finance.yahoo.com/v8/finance/chart';
  return {
    base: base.replace(/\/+$/, ''),
    delaySeconds: readEnvNumber(env['YAHOO_FINANCE_HISTORICAL_DELAY_SECONDS'], 900),
  };
}

const switchedOn = ['1', 'true', 'yes', 'y', 'on'];

/** The app's own account for market data, not the user's trading account. Read at each use. */
export function readAlpacaDataConfig(env: Environment = process.env) {
  const text = (...names: string[]) => names.map((name) => env[name]?.trim()).find(Boolean) ?? '';
  const serviceAccountJson = text('FIREBASE_SERVICE_ACCOUNT_JSON');
  const serviceAccountFile = text('FIREBASE_SERVICE_ACCOUNT_FILE');
  const isEnabled = switchedOn.includes(text('ALPACA_MARKET_DATA_FIRESTORE_ENABLED').toLowerCase());
  return {
    apiKeyId: text('ALPACA_MARKET_DATA_API_KEY_ID', 'ALPACA_DATA_API_KEY_ID'),
    apiSecretKey: text('ALPACA_MARKET_DATA_API_SECRET_KEY', 'ALPACA_DATA_API_SECRET_KEY'),
    baseUrl: text('ALPACA_MARKET_DATA_BASE_URL') || 'https://data.alpaca.markets',
    feed: text('ALPACA_MARKET_DATA_FEED') || 'iex',
    adjustment: text('ALPACA_MARKET_DATA_ADJUSTMENT') || 'split',
    delaySeconds: readEnvNumber(env['ALPACA_MARKET_DATA_DELAY_SECONDS'], 0),
    /** Firestore document with the keys, used if the environment has none. */
    documentPath:
      text('ALPACA_MARKET_DATA_FIRESTORE_DOC').replace(/^\/+|\/+$/g, '') ||
      'serverConfig/alpacaMarketData',
    /** How long the document is cached; 0 or less disables the cache. */
    cacheMs: readEnvNumber(env['ALPACA_MARKET_DATA_SECRET_CACHE_MS'] || '300000', 0),
    isDocumentConfigured:
      Boolean(serviceAccountJson || serviceAccountFile || env['GOOGLE_APPLICATION_CREDENTIALS']) ||
      isEnabled,
    serviceAccountJson,
    serviceAccountFile,
    projectId: text('FIREBASE_PROJECT_ID', 'VITE_FIREBASE_PROJECT_ID'),
    firebaseConfigFile: env['FIREBASE_CONFIG_FILE'] ?? '',
  };
}

export type AlpacaDataConfig = ReturnType<typeof readAlpacaDataConfig>;

/** Read at each start of Interactive Brokers' live stream. */
export function readIbStreamConfig(env: Environment = process.env) {
  return {
    firstClientId: readEnvNumber(env['IB_REALTIME_CLIENT_ID'], 100, isPositiveInteger),
    clientIdCount: readEnvNumber(env['IB_REALTIME_CLIENT_ID_POOL_SIZE'], 16, isPositiveInteger),
  };
}

/** Read at each start of Yahoo's live stream. */
export function readYahooStreamConfig(env: Environment = process.env) {
  return {
    /** Tried before all others. */
    interpreters: [env['YAHOO_FINANCE_PYTHON'], env['QELT_PYTHON_RUNNER']].filter(
      (python): python is string => Boolean(python),
    ),
    /** URL of the quote stream, if it isn't Yahoo's own. */
    address: env['YAHOO_FINANCE_WS_URL'],
    isDebugging: env['YAHOO_FINANCE_STREAM_DEBUG']?.toLowerCase() === 'true',
  };
}

export function getMaxSimulatedBars(env: Environment = process.env): number {
  return readEnvNumber(env['SIMULATION_MAX_HISTORICAL_BARS'], 0) || 5000;
}
