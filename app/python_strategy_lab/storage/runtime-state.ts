import { parseJsonRecord } from '../../shared/json';
import type { RunnerRuntimeState } from '../types';
import { readStrategyFile, writeStrategyFile } from './strategy-files';

const FRESH: Readonly<RunnerRuntimeState> = {
  heldIn: null,
  lastBarDate: null,
  lastTickAt: null,
  problems: {},
};

/** A damaged file counts as missing: the strategy finds its place again by its position. */
export function readRuntimeState(id: string): RunnerRuntimeState {
  return { ...FRESH, ...parseJsonRecord(readStrategyFile(id, 'runtime.json') ?? '') };
}

export function writeRuntimeState(id: string, state: RunnerRuntimeState): void {
  writeStrategyFile(id, 'runtime.json', state);
}

/** A new deployment begins with the newest bar: the entry that waited for the user was withdrawn. */
export function restartRuntimeState(id: string): void {
  writeRuntimeState(id, { ...FRESH, heldIn: readRuntimeState(id).heldIn });
}
