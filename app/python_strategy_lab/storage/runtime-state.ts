import type { RunnerPosition, RunnerRuntimeState } from '../types';
import { readStrategyRecord, writeStrategyFile } from './strategy-files';

export function flatPosition(): RunnerPosition {
  return {
    side: 'flat',
    quantity: 0,
    entry_price: null,
    stop_loss: null,
    take_profit: null,
    entry_date: null,
  };
}

export function flatRuntimeState(): RunnerRuntimeState {
  return {
    position: flatPosition(),
    ignoredBrokerPosition: null,
    countedFills: {},
    lastBarDate: null,
    lastTickAt: null,
    problem: null,
  };
}

/** What the file lacks reads as flat. */
export function readRuntimeState(id: string): RunnerRuntimeState {
  const stored = readStrategyRecord<Partial<RunnerRuntimeState>>(id, 'runtime.json');
  return { ...flatRuntimeState(), ...stored, position: { ...flatPosition(), ...stored?.position } };
}

export function writeRuntimeState(id: string, state: RunnerRuntimeState): void {
  writeStrategyFile(id, 'runtime.json', state);
}
