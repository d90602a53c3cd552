import type { RunnerRuntimeState } from '../types';
import { readStrategyRecord, writeStrategyFile } from './strategy-files';

const FRESH: Readonly<RunnerRuntimeState> = {
  heldIn: null,
  lastBarDate: null,
  lastTickAt: null,
  problem: null,
};

export function readRuntimeState(id: string): RunnerRuntimeState {
  return { ...FRESH, ...readStrategyRecord<Partial<RunnerRuntimeState>>(id, 'runtime.json') };
}

export function writeRuntimeState(id: string, state: RunnerRuntimeState): void {
  writeStrategyFile(id, 'runtime.json', state);
}

/** For a new deployment. The strategy keeps its position. */
export function restartRuntimeState(id: string): void {
  const stored = readRuntimeState(id);
  writeRuntimeState(id, { ...stored, ...FRESH, heldIn: stored.heldIn });
}
