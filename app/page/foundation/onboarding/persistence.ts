import { isRecord, readRecord } from '../../../shared/value-readers';
import { createLogger } from '../logger';
import { readStored, removeStored, writeStored } from '../store';
import {
  aiAgentIds,
  brokerIds,
  connectionStatuses,
  createDefaultOnboardingState,
  isOneOf,
  missionIds,
  onboardingStepIds,
  tradingModes,
  type OnboardingState,
} from './state';

const stateKey = 'qelt.onboarding.v1';
const completedKey = 'qelt.onboarding.completed.v1';
const NEWEST_SCHEMA_VERSION = 1;

type StoredRecord = Record<string, unknown>;

function choose<Value extends string>(
  list: readonly Value[],
  value: unknown,
  fallback: Value,
): Value {
  return isOneOf(list, value) ? value : fallback;
}

function pick(record: StoredRecord, names: readonly string[]): object {
  const present = names.filter((name) => record[name] !== undefined && record[name] !== null);
  return Object.fromEntries(present.map((name) => [name, record[name]]));
}

function readStatus(value: unknown, details: readonly string[]) {
  const record = readRecord(value);
  return { status: choose(connectionStatuses, record['status'], 'idle'), ...pick(record, details) };
}

const agentDetails = ['label', 'command', 'version', 'latencyMs', 'error', 'checkedAt'];

/**
 * Builds a complete state from a stored value, with defaults for missing or invalid fields. Returns
 * null when the value isn't a state, or is from a newer version.
 */
export function normalizePersistedOnboardingState(value: unknown): OnboardingState | null {
  if (!isRecord(value)) return null;
  const { schemaVersion, completed } = value;
  if (typeof schemaVersion !== 'number') return null;
  if (schemaVersion > NEWEST_SCHEMA_VERSION) {
    createLogger('onboarding').warn(
      `persisted state schema v${schemaVersion} is newer than this build (v${NEWEST_SCHEMA_VERSION}). Ignoring.`,
    );
    return null;
  }

  const defaults = createDefaultOnboardingState();
  const ib = readRecord(value['ib']);
  const agents = readRecord(value['agents']);
  const alpaca = readRecord(value['alpaca']);
  const broker = readRecord(value['broker']);
  const mission = readRecord(value['mission'])['selected'];
  return {
    ...defaults,
    ...pick(value, ['startedAt', 'lastSavedAt', 'completedAt']),
    step: choose(onboardingStepIds, value['step'], defaults.step),
    completed: Array.isArray(completed)
      ? completed.filter((step) => isOneOf(onboardingStepIds, step))
      : [],
    ib: {
      ...defaults.ib,
      ...pick(ib, ['host', 'port', 'clientId']),
      connection: readStatus(ib['connection'], ['latencyMs', 'sample', 'error']),
    },
    agents: {
      claude: readStatus(agents['claude'], agentDetails),
      codex: readStatus(agents['codex'], agentDetails),
      gemini: readStatus(agents['gemini'], agentDetails),
      selected: choose(aiAgentIds, agents['selected'], defaults.agents.selected),
    },
    broker: {
      selected: choose(brokerIds, broker['selected'], defaults.broker.selected),
      ...pick(broker, ['isKept']),
    },
    alpaca: {
      ...defaults.alpaca,
      mode: choose(tradingModes, alpaca['mode'], defaults.alpaca.mode),
      connection: readStatus(alpaca['connection'], ['latencyMs', 'accountId', 'error']),
    },
    mission: { selected: choose(missionIds, mission, defaults.mission.selected) },
  };
}

/** Returns the raw stored state, or null. */
export const readStoredOnboardingState = (): unknown => readStored(stateKey);

const persistence = {
  load: async (): Promise<unknown> => readStoredOnboardingState(),

  /** Omits the broker's keys: only the local server gets them. */
  save: async (state: OnboardingState): Promise<void> => {
    const alpaca = { ...state.alpaca, apiKey: '', secretKey: '' };
    writeStored(stateKey, { ...state, alpaca, lastSavedAt: new Date().toISOString() });
  },
};

/** Its operations never fail: without storage the state lasts as long as the page. */
export function getOnboardingPersistence(): typeof persistence {
  return persistence;
}

export function isOnboardingCompleted(): boolean {
  if (readStored(completedKey) === true) return true;
  const state = normalizePersistedOnboardingState(readStoredOnboardingState());
  if (!state) return false;
  return Boolean(state.completedAt) || state.step === 'ready' || state.completed.includes('ready');
}

export function markOnboardingCompleted(): void {
  writeStored(completedKey, true);
}

/** Resets the wizard. */
export function forgetOnboarding(): void {
  removeStored(stateKey);
  removeStored(completedKey);
}
