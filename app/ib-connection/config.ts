/**
 * Connection settings for Interactive Brokers. Read on each use, because the user may change them
 * and the port may be detected later.
 */
import {
  isNonNegativeInteger,
  isPositiveInteger,
  readEnvNumber,
  readEnvPort,
} from '../platform/environment';

type Environment = NodeJS.ProcessEnv;

/** The default API ports of TWS and of IB Gateway. */
const ibPorts = { paper: [7497, 4002], live: [7496, 4001] };

/** TWS paper-trading port. */
const DEFAULT_IB_PORT = 7497;

export function readConfiguredIbPort(): string | undefined {
  return process.env['IB_PORT'];
}

export function isIbPortSet(): boolean {
  return Boolean(readConfiguredIbPort());
}

export function isBrokerChosen(): boolean {
  return Boolean(process.env['BROKER_PROFILE']?.trim());
}

/** The API's host and port. Never throws: an invalid port returns the default. */
export function readIbAddress(env: Environment = process.env): { host: string; port: number } {
  return {
    host: env['IB_HOST']?.trim() || '127.0.0.1',
    port: readEnvNumber(env['IB_PORT'] || env['IB_PORT_DEFAULT'], 0) || DEFAULT_IB_PORT,
  };
}

/** Throws when the configured port is invalid, so that no order goes to the default port instead. */
export function assertValidIbPort(): void {
  readEnvPort(isIbPortSet() ? 'IB_PORT' : 'IB_PORT_DEFAULT');
}

/** The configured trading mode, else the one implied by the port; null for an unknown port. */
export function readIbTradingMode(env: Environment = process.env): 'paper' | 'live' | null {
  const mode = env['IB_TRADING_MODE']?.trim().toLowerCase();
  if (mode === 'paper' || mode === 'live') return mode;
  const port = readEnvNumber(env['IB_PORT'], 0);
  if (ibPorts.paper.includes(port)) return 'paper';
  return ibPorts.live.includes(port) ? 'live' : null;
}

/** Broker, host and port as one string, to detect a changed connection. Never throws. */
export function describeIbConnection(): string {
  const broker = process.env['BROKER_PROFILE']?.trim().toLowerCase() || 'ib';
  const { host, port } = readIbAddress();
  return `${broker} at ${host}:${port}`;
}

/**
 * Each API connection needs its own client id, and only the id that placed an order may modify it.
 */
export function readIbClientIds(env: Environment = process.env) {
  const master = readEnvNumber(env['IB_MASTER_CLIENT_ID'], 101, isNonNegativeInteger);
  return {
    reading: readEnvNumber(env['IB_MANUAL_CLIENT_ID'], 910, isNonNegativeInteger),
    placing: readEnvNumber(env['IB_ORDER_SUBMIT_CLIENT_ID'], 1233, isNonNegativeInteger),
    cancelling: readEnvNumber(env['IB_CANCEL_CLIENT_ID'], master, isNonNegativeInteger),
    probing: readEnvNumber(env['IB_PORT_PROBE_CLIENT_ID'], 906, isNonNegativeInteger),
  };
}

export function readIbOrderTimeoutSeconds(env: Environment = process.env): number {
  return readEnvNumber(env['IB_ORDER_TIMEOUT'], 15, isPositiveInteger);
}

export function readIbPreflightConfig(env: Environment = process.env) {
  return {
    /** How long a ping result stays valid. */
    ttlMs: readEnvNumber(env['IB_MARKET_DATA_PREFLIGHT_TTL_MS'], 5_000, isPositiveInteger),
    timeoutMs: readEnvNumber(env['IB_MARKET_DATA_PREFLIGHT_TIMEOUT_MS'], 18_000, isPositiveInteger),
  };
}
