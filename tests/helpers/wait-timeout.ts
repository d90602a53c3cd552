/**
 * How long tests wait for a condition, a program or an element. It only catches hangs, so it is
 * generous: a busy machine must not fail a test. While other tests take the processor, a helper's
 * first price took 18 s to arrive, and two windows over 30 s to load.
 */
export const WAIT_TIMEOUT_MS = 60_000;
