/** The settings of the brokers, read at each call: they change while the app runs. */
import { readIbTradingMode } from '../ib-connection';
import { readEnvNumber } from '../platform/environment';
import { namesLoopbackHost } from '../platform/loopback';
import type { BrokerId } from '../shared/broker-records';
import { toAmountOrNull } from '../shared/value-readers';
import { BROKER_CATALOG } from './catalog';
import type {
  AlpacaBrokerConfig,
  BrokerConfig,
  IbBrokerConfig,
  SimulationBrokerConfig,
} from './types';

type Environment = NodeJS.ProcessEnv;

const switchedOn = ['1', 'true', 'yes', 'y', 'on'];

const ALPACA_BASE_URLS = {
  paper: 'https://paper-api.alpaca.markets',
  live: 'https://api.alpaca.markets',
};

function readWord(text: string | undefined): string {
  return (text ?? '').trim().toLowerCase();
}

/**
 * A blank setting counts as unset, as on the settings page, so it never means zero starting cash.
 */
function readAtLeast(text: string | undefined, fallback: number, lowest: number): number {
  return Math.max(readEnvNumber(text, fallback), lowest);
}

function namesOfMissing(env: Environment, broker: BrokerId): string[] {
  return BROKER_CATALOG[broker].requires.filter((name) => !env[name]?.trim());
}

function readIbConfig(env: Environment): IbBrokerConfig {
  // An unknown port is treated as live.
  const tradingMode = readIbTradingMode(env) ?? 'live';
  return {
    port: toAmountOrNull(env['IB_PORT']),
    tradingMode,
    paper: tradingMode === 'paper',
    missingCredentials: namesOfMissing(env, 'ib'),
  };
}

const normalizeAlpacaTradingMode = (text: string | undefined) =>
  readWord(text) === 'live' ? ('live' as const) : ('paper' as const);

const readAlpacaBaseUrl = (env: Environment) =>
  (env['ALPACA_BASE_URL'] ?? '').trim().replace(/\/+$/, '');

/**
 * The endpoint for testing typed keys. The test needs no sign-in, so `ALPACA_BASE_URL` is used only
 * when it points to localhost.
 */
export function resolveAlpacaTestTarget(mode: string, env: Environment = process.env) {
  const tradingMode = normalizeAlpacaTradingMode(mode);
  const override = readAlpacaBaseUrl(env);
  const isLocal = URL.canParse(override) && namesLoopbackHost(new URL(override).host);
  return { tradingMode, baseUrl: isLocal ? override : ALPACA_BASE_URLS[tradingMode] };
}

function readAlpacaConfig(env: Environment): AlpacaBrokerConfig {
  const tradingMode = normalizeAlpacaTradingMode(env['ALPACA_TRADING_MODE']);
  return {
    tradingMode,
    paper: tradingMode === 'paper',
    baseUrl: readAlpacaBaseUrl(env) || ALPACA_BASE_URLS[tradingMode],
    apiKeyId: (env['ALPACA_API_KEY_ID'] ?? '').trim(),
    apiSecretKey: (env['ALPACA_API_SECRET_KEY'] ?? '').trim(),
    liveTradingAcknowledged: switchedOn.includes(readWord(env['ALPACA_LIVE_TRADING_ACK'])),
    missingCredentials: namesOfMissing(env, 'alpaca'),
  };
}

function readSimulationConfig(env: Environment): SimulationBrokerConfig {
  return {
    startingCash: readAtLeast(env['SIM_ACCOUNT_STARTING_CASH'], 100_000, 0),
    buyingPowerMultiplier: readAtLeast(env['SIM_BUYING_POWER_MULTIPLIER'], 2, 1),
    commissionPerShare: readAtLeast(env['SIM_COMMISSION_PER_SHARE'], 0, 0),
    slippageBps: readAtLeast(env['SIM_SLIPPAGE_BPS'], 0, 0),
    resetOnStart: switchedOn.includes(readWord(env['SIM_RESET_ON_START'])),
  };
}

export function getBrokerConfig(env: Environment = process.env): BrokerConfig {
  const chosen = readWord(env['BROKER_PROFILE']);
  const known = Object.values(BROKER_CATALOG).find(({ id }) => id === chosen)?.id;
  return {
    activeBroker: known ?? 'ib',
    isProfileInvalid: chosen !== '' && !known,
    providers: BROKER_CATALOG,
    ib: readIbConfig(env),
    alpaca: readAlpacaConfig(env),
    simulation: readSimulationConfig(env),
  };
}

/** Timeouts for the reads of one strategy tick. Read once, when the server starts. */
export function readStrategyRunnerLimits(env: Environment = process.env) {
  const barsTimeoutMs = readEnvNumber(env['PY_STRATEGY_BARS_TIMEOUT_MS'], 12_000);
  return {
    historicalTimeoutMs: barsTimeoutMs,
    // The bar source enforces the timeout itself, with a more specific error.
    barsTimeoutMs: barsTimeoutMs + 1_000,
    brokerTimeoutMs: readEnvNumber(env['PY_STRATEGY_POSITION_TIMEOUT_MS'], 3_000),
  };
}
