import { createContext, useEffect, useState, type ReactNode } from 'react';
import {
  getOnboardingPersistence,
  getOnboardingState,
  loadPersistedOnboardingState,
  subscribeOnboardingState,
} from '../foundation/onboarding';
import { keepBrokerInUse } from './broker-status';

const SAVE_DELAY_MS = 250;

/** `ready` once the stored state is loaded and changes are being saved. */
export const OnboardingPersistenceContext = createContext({ ready: false });

/** Debounces saving the state. Returns the function that saves pending changes and stops. */
function startSaver(): () => void {
  let timer: number | undefined;
  function flush(): void {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    // Reads the current state, so that a late save can't revert the wizard's completion.
    void getOnboardingPersistence().save(getOnboardingState());
  }
  const unsubscribe = subscribeOnboardingState(() => {
    clearTimeout(timer);
    timer = window.setTimeout(flush, SAVE_DELAY_MS);
  });
  window.addEventListener('pagehide', flush);
  return () => {
    window.removeEventListener('pagehide', flush);
    unsubscribe();
    flush();
  };
}

export function OnboardingPersistenceProvider({ children }: { children: ReactNode }) {
  const [status, setStatus] = useState({ ready: false });

  useEffect(() => {
    let isMounted = true;
    let stopSaver: (() => void) | undefined;
    void loadPersistedOnboardingState().then(() => {
      if (!isMounted) return;
      stopSaver = startSaver();
      setStatus({ ready: true });
      // Not awaited, since the first steps don't need it, and a switch to the simulation asks again.
      keepBrokerInUse().catch(() => undefined);
    });
    return () => {
      isMounted = false;
      stopSaver?.();
    };
  }, []);

  return <OnboardingPersistenceContext value={status}>{children}</OnboardingPersistenceContext>;
}
