/**
 * How Interactive Brokers is reached. Read at each use: the user may change it, and the port may be
 * found late.
 */
import {
  isNonNegativeInteger,
  isPositiveInteger,
  readEnvNumber,
  readEnvPort,
} from '../platform/environment';

type Environment = NodeJS.ProcessEnv;

/** The default API ports of TWS and of IB Gateway. */
export const ibPorts = { paper: [7497, 4002], live: [7496, 4001] };

/** TWS paper-trading port. */
const DEFAULT_IB_PORT = 7497;

export function isIbPortSet(): boolean {
  return Boolean(process.env['IB_PORT']);
}

export function isBrokerChosen(): boolean {
  return Boolean(process.env['BROKER_PROFILE']?.trim());
}

/** Where the API listens. Never throws: a port that is no number reads as the default. */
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

/** The configured mode, else the one that the port stands for; null for an unknown port. */
export function readIbTradingMode(env: Environment = process.env): 'paper' | 'live' | null {
  const mode = env['IB_TRADING_MODE']?.trim().toLowerCase();
  if (mode === 'paper' || mode === 'live') return mode;
  const port = readEnvNumber(env['IB_PORT'], 0);
  if (ibPorts.paper.includes(port)) return 'paper';
  return ibPorts.live.includes(port) ? 'live' : null;
}

/** Broker, host and port as one text, to detect a change of connection. Never throws. */
export function describeIbConnection(): string {
  const broker = process.env['BROKER_PROFILE']?.trim().toLowerCase() || 'ib';
  const { host, port } = readIbAddress();
  return `${broker} at ${host}:${port}`;
}

/** Each connection to the API needs a number of its own, and only the one that placed an order may change it. */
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
    /** How long an answer holds. */
    ttlMs: readEnvNumber(env['IB_MARKET_DATA_PREFLIGHT_TTL_MS'], 5_000, isPositiveInteger),
    timeoutMs: readEnvNumber(env['IB_MARKET_DATA_PREFLIGHT_TIMEOUT_MS'], 18_000, isPositiveInteger),
  };
}
