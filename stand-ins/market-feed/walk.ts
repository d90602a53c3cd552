import { bell, createBits } from './random';

/** How a random walk's variance is distributed over its steps. */
export interface WalkShape {
  /** Deviation of each step, relative to that of the whole walk. */
  deviations: Float64Array;
  /** Share of the variance before each step, from 0 to 1. */
  passed: Float64Array;
}

export function shapeWalk(weights: ArrayLike<number>): WalkShape {
  const steps = weights.length;
  const total = Array.from(weights).reduce((sum, weight) => sum + weight, 0);
  const deviations = new Float64Array(steps);
  const passed = new Float64Array(steps + 1);
  for (let step = 0; step < steps; step++) {
    const part = (weights[step] ?? 0) / total;
    deviations[step] = Math.sqrt(part);
    passed[step + 1] = (passed[step] ?? 0) + part;
  }
  return { deviations, passed };
}

/**
 * A random walk with fixed ends. Walks nest: a year's steps are days, a day's are minutes, a
 * minute's are moments. So any moment can be computed without its past.
 */
export function walkBetween(
  seed: number,
  start: number,
  end: number,
  deviation: number,
  { deviations, passed }: WalkShape,
): Float64Array {
  const nextBits = createBits(seed);
  const steps = deviations.length;
  const levels = new Float64Array(steps + 1);
  let level = 0;
  for (let step = 0; step < steps; step++) {
    level += bell(nextBits()) * deviation * deviations[step]!;
    levels[step + 1] = level;
  }
  const missing = end - start - level;
  for (let step = 0; step <= steps; step++) {
    levels[step] = start + levels[step]! + missing * passed[step]!;
  }
  return levels;
}
