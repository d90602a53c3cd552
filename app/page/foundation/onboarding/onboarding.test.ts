import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AgentProbe } from '../../../shared/onboarding';
import {
  getOnboardingPersistence,
  isOnboardingCompleted,
  normalizePersistedOnboardingState,
} from './persistence';
import { createDefaultOnboardingState } from './state';
import * as store from './store';

const stored = new Map<string, string>();

beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  store.updateOnboardingState(createDefaultOnboardingState());
});
afterEach(() => void vi.unstubAllGlobals());

const steps = () => {
  const { step, completed } = store.getOnboardingState();
  return [step, ...completed];
};

describe('wizard navigation', () => {
  test('skips the connection step for the simulation, in both directions', () => {
    store.updateOnboardingState({ step: 'ib' });
    store.nextOnboardingStep();
    expect(steps()).toEqual(['ready', 'ib']);
    store.nextOnboardingStep();
    store.previousOnboardingStep();
    expect(steps()).toEqual(['ib', 'ib']);
    store.updateOnboardingState({ broker: { selected: 'alpaca' } });
    store.nextOnboardingStep();
    store.nextOnboardingStep();
    expect(steps()).toEqual(['ready', 'ib', 'connect']);
  });

  test('jumps only to completed steps that still apply', () => {
    store.updateOnboardingState({
      step: 'ready',
      completed: ['ai', 'connect'],
      broker: { selected: 'ib' },
    });
    store.goToOnboardingStep('mission');
    expect(steps()[0]).toBe('ready');
    store.goToOnboardingStep('connect');
    expect(steps()[0]).toBe('connect');
    store.updateOnboardingState({ step: 'ready', broker: { selected: 'simulation' } });
    store.goToOnboardingStep('connect');
    expect(steps()[0]).toBe('ready');
  });
});

test('a probe selects the first working tool if the selected one doesn’t work', () => {
  const probe = (agent: AgentProbe['agent'], status: AgentProbe['status']): AgentProbe => {
    return { agent, status, label: agent, checkedAt: '2025-03-04T12:00:00.000Z' };
  };
  store.setAgentStatus('codex', 'verifying', { error: 'old' });
  store.applyAgentProbe([
    probe('claude', 'hard_fail'),
    probe('codex', 'ok'),
    probe('gemini', 'ok'),
  ]);
  const { agents } = store.getOnboardingState();
  expect(agents.selected).toBe('codex');
  expect(agents.codex).toEqual({
    status: 'ok',
    label: 'codex',
    checkedAt: '2025-03-04T12:00:00.000Z',
  });
});

test('saves and restores the state, without the broker’s keys', async () => {
  store.updateOnboardingState(({ alpaca }) => ({
    step: 'connect',
    mission: { selected: 'portfolio' },
    alpaca: { ...alpaca, apiKey: 'PK1', secretKey: 'hunter2', mode: 'live' },
  }));
  store.setAlpacaConnection('ok', { accountId: '***42' });
  const saved = store.getOnboardingState();
  await getOnboardingPersistence().save(saved);
  expect([...stored.values()].join()).not.toMatch(/PK1|hunter2/);

  store.updateOnboardingState(createDefaultOnboardingState());
  await store.loadPersistedOnboardingState();
  expect(store.getOnboardingState()).toEqual({
    ...saved,
    alpaca: { ...saved.alpaca, apiKey: '', secretKey: '' },
    lastSavedAt: expect.any(String) as string,
  });
});

test('replaces invalid fields of a stored state with defaults', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const value = {
    schemaVersion: 0,
    step: 'lunch',
    completed: ['mission', 'lunch', 'mission'],
    ib: { host: 'desk', port: 4002, connection: { status: 'great', sample: 'Port 4002' } },
    agents: null,
    broker: { selected: 'bank' },
    alpaca: { apiKey: 'PK1', mode: 'live', connection: [] },
  };
  expect(normalizePersistedOnboardingState(value)).toMatchObject({
    ...createDefaultOnboardingState(),
    startedAt: expect.any(String) as string,
    completed: ['mission', 'mission'],
    ib: {
      host: 'desk',
      port: 4002,
      clientId: 7,
      connection: { status: 'idle', sample: 'Port 4002' },
    },
    alpaca: { apiKey: '', secretKey: '', mode: 'live', connection: { status: 'idle' } },
  });
  for (const unusable of [null, [], 'text', {}, { schemaVersion: '1' }]) {
    expect(normalizePersistedOnboardingState(unusable)).toBeNull();
  }
  expect(warn).not.toHaveBeenCalled();
  expect(normalizePersistedOnboardingState({ schemaVersion: 2 })).toBeNull();
  expect(warn).toHaveBeenCalledTimes(1);
});

test.each([
  [{}, false],
  [{ 'qelt.onboarding.completed.v1': '1' }, false],
  [{ 'qelt.onboarding.completed.v1': 'true' }, true],
  [{ 'qelt.onboarding.v1': '{"schemaVersion":1,"step":"ready"}' }, true],
  [{ 'qelt.onboarding.v1': '{"schemaVersion":1,"step":"ib"}' }, false],
  [{ 'qelt.onboarding.v1': '{broken' }, false],
])('with %j stored, isOnboardingCompleted returns %s', (entries, expected) => {
  for (const [key, value] of Object.entries(entries)) stored.set(key, value);
  expect(isOnboardingCompleted()).toBe(expected);
});
