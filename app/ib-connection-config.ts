/**
 * How Interactive Brokers is reached. Read at each use: the user may change it, and the port may be
 * found late.
 */
import { readPort } from './config';

type Environment = NodeJS.ProcessEnv;

function readWhole(text: string | undefined, fallback: number, lowest = 1): number {
  const number = text ? Number(text) : NaN;
  return Number.isInteger(number) && number >= lowest ? number : fallback;
}

export function isIbPortSet(): boolean {
  return Boolean(process.env['IB_PORT']);
}

const readHost = () => process.env['IB_HOST']?.trim() || '127.0.0.1';
/** Of the workstation's play-money account. */
const usualPort = 7497;

/** Fails when the port can't be one. */
export function readIbAddress(): { host: string; port: number } {
  return {
    host: readHost(),
    port: readPort('IB_PORT') ?? readPort('IB_PORT_DEFAULT') ?? usualPort,
  };
}

/** All that decides how Interactive Brokers is reached, as one text to compare. Never fails. */
export function describeIbConnection(): string {
  const { env } = process;
  const broker = env['BROKER_PROFILE']?.trim().toLowerCase() || 'ib';
  const port = Number(env['IB_PORT'] || env['IB_PORT_DEFAULT']) || usualPort;
  return `${broker} at ${readHost()}:${port}`;
}

/** Each connection to the API needs a number of its own, and only the one that placed an order may change it. */
export function readIbClientIds(env: Environment = process.env) {
  const master = readWhole(env['IB_MASTER_CLIENT_ID'], 101, 0);
  return {
    reading: readWhole(env['IB_MANUAL_CLIENT_ID'], 910, 0),
    placing: readWhole(env['IB_ORDER_SUBMIT_CLIENT_ID'], 1233, 0),
    cancelling: readWhole(env['IB_CANCEL_CLIENT_ID'], master, 0),
    probing: readWhole(env['IB_PORT_PROBE_CLIENT_ID'], 906, 0),
  };
}

export function readIbOrderTimeoutSeconds(env: Environment = process.env): number {
  return readWhole(env['IB_ORDER_TIMEOUT'], 15);
}

export function readIbPreflightConfig(env: Environment = process.env) {
  return {
    /** How long an answer holds. */
    ttlMs: readWhole(env['IB_MARKET_DATA_PREFLIGHT_TTL_MS'], 5_000),
    timeoutMs: readWhole(env['IB_MARKET_DATA_PREFLIGHT_TIMEOUT_MS'], 18_000),
  };
}
