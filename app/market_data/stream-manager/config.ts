/** Settings of the live streams. */
import { readEnvNumber } from '../../platform/environment';

type Environment = NodeJS.ProcessEnv;

function readInterval(text: string | undefined): number {
  return Math.trunc(readEnvNumber(text, 250, (milliseconds) => milliseconds >= 0));
}

/**
 * Minimum time between two updates of one symbol in one bar size; 0 disables throttling. Read when
 * the server starts.
 */
export function readEmitIntervals(env: Environment = process.env) {
  return {
    tickMs: readInterval(env['MARKET_DATA_LIVE_TICK_EMIT_INTERVAL_MS']),
    /** For partial bars that are built from ticks. */
    partialBarMs: readInterval(env['MARKET_DATA_AGGREGATE_BAR_EMIT_INTERVAL_MS']),
  };
}

export type EmitIntervals = ReturnType<typeof readEmitIntervals>;
