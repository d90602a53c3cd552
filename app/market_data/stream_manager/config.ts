/** The settings of the live streams. */
type Environment = NodeJS.ProcessEnv;

function readInterval(text: string | undefined): number {
  const milliseconds = Math.trunc(Number(text ?? NaN));
  return Number.isFinite(milliseconds) && milliseconds >= 0 ? milliseconds : 250;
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
