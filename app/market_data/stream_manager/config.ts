/** The settings of the live streams. */
import { readEnvNumber } from '../../platform/environment';

type Environment = NodeJS.ProcessEnv;

function readInterval(text: string | undefined): number {
  return Math.trunc(readEnvNumber(text, 250, (milliseconds) => milliseconds >= 0));
}

/**
 * The shortest time between two updates of one symbol in one bar size; 0 lets all through. Read when
 * the server starts.
 */
export function readEmitIntervals(env: Environment = process.env) {
  return {
    tickMs: readInterval(env['MARKET_DATA_LIVE_TICK_EMIT_INTERVAL_MS']),
    /** Of bars that are made from ticks and still forming. */
    partialBarMs: readInterval(env['MARKET_DATA_AGGREGATE_BAR_EMIT_INTERVAL_MS']),
  };
}

export type EmitIntervals = ReturnType<typeof readEmitIntervals>;
