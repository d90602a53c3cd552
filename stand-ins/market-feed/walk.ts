import { bell, createBits } from './random';

/** How the movement of a walk spreads over its steps. */
export interface WalkShape {
  /** Deviation of each step, as a part of that of the whole walk. */
  deviations: Float64Array;
  /** The part of the walk that lies before each step, from 0 to 1. */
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
 * A random walk whose two ends are given. Walks nest: the steps of a year are days, those of a day
 * minutes, those of a minute moments. So any moment is found without walking there from the past.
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
