import { afterEach, expect, it } from 'vitest';
import {
  beginsWithOnboarding,
  completeOnboarding,
  getOnboardingState,
  readOnboardingQueryParam,
  takeMission,
  updateOnboardingState,
} from './index';

const address = window.location.href;
const open = (query: string) => window.history.replaceState(null, '', query);

afterEach(() => {
  open(address);
  localStorage.clear();
  sessionStorage.clear();
});

it('shows the wizard until it is completed, and again with ?onboarding=fresh', async () => {
  open('?onboarding');
  expect([readOnboardingQueryParam(), beginsWithOnboarding()]).toEqual(['', true]);

  open('?onboarding=fresh&tab=2#top');
  updateOnboardingState(({ alpaca }) => ({
    step: 'ready',
    completed: ['ib'],
    alpaca: { ...alpaca, secretKey: 'hunter2' },
  }));
  await completeOnboarding();
  expect(window.location.search + window.location.hash).toBe('?tab=2#top');
  expect(beginsWithOnboarding()).toBe(false);
  expect([takeMission(), takeMission()]).toEqual(['discover', null]);
  expect(getOnboardingState().completed).toEqual(['ib', 'ready']);
  expect(JSON.stringify({ ...localStorage })).not.toContain('hunter2');
  expect({ ...sessionStorage }).toEqual({ 'nimbrel.onboarding.getStartedVideo.pending': '1' });

  open('?onboarding=fresh');
  expect(beginsWithOnboarding()).toBe(true);
  open('?');
  expect(beginsWithOnboarding()).toBe(true);
});
