import type { RunnerPosition, RunnerRuntimeState, StrategyHolding } from '../types';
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

const emptyHolding = (): StrategyHolding => ({
  position: flatPosition(),
  ignoredBrokerPosition: null,
  countedFills: {},
});

export function flatRuntimeState(): RunnerRuntimeState {
  return {
    ...emptyHolding(),
    heldIn: null,
    heldElsewhere: {},
    levelFilledAt: null,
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

/** Returns the state with what the strategy holds at `place`, and puts aside what it holds elsewhere. */
export function withHoldingAt(state: RunnerRuntimeState, place: string): RunnerRuntimeState {
  const { heldIn, position, ignoredBrokerPosition, countedFills } = state;
  if (heldIn === null || heldIn === place) return { ...state, heldIn: place };
  const { [place]: holding = emptyHolding(), ...heldElsewhere } = state.heldElsewhere;
  if (position.side !== 'flat') {
    heldElsewhere[heldIn] = { position, ignoredBrokerPosition, countedFills };
  }
  return { ...state, ...holding, heldIn: place, heldElsewhere };
}
