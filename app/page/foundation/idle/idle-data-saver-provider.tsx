import { useEffect, useState, type ReactNode } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { createLogger } from '../logger';
import {
  defaultIdleState,
  defaultIdleTimeoutMs,
  IdleDataSaverContext,
  normalizeIdleState,
  type IdleState,
} from './idle-state';

type Apply = (state: IdleState) => void;

function followDesktop(idle: DesktopBridge['nimbrelIdle'], apply: Apply): () => void {
  let stopped = false;
  idle.getState().then(
    (state) => {
      if (!stopped) apply(normalizeIdleState(state));
    },
    (error: unknown) =>
      createLogger('IdleDataSaver').warn('Failed to read the desktop idle state:', error),
  );
  const unsubscribe = idle.onStateChange((state) => apply(normalizeIdleState(state)));
  return () => {
    stopped = true;
    unsubscribe();
  };
}

/** Without the desktop app, only the tab's visibility is known. */
function followVisibility(apply: Apply): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function update() {
    clearTimeout(timer);
    if (document.visibilityState !== 'hidden') {
      apply(defaultIdleState);
      return;
    }
    timer = setTimeout(() => {
      const idleSince = new Date().toISOString();
      const reason = 'browser-hidden';
      apply({ ...defaultIdleState, isUiDataSaverActive: true, reason, idleSince });
    }, defaultIdleTimeoutMs);
  }

  update();
  document.addEventListener('visibilitychange', update);
  return () => {
    clearTimeout(timer);
    document.removeEventListener('visibilitychange', update);
  };
}

/** Lets screens pause their live data while the user is idle. */
export function IdleDataSaverProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(defaultIdleState);

  useEffect(() => {
    // Pushes often repeat the current state; screens re-render only on changes.
    const apply: Apply = (next) =>
      setState((known) => (JSON.stringify(known) === JSON.stringify(next) ? known : next));
    const { nimbrelIdle } = window as Partial<DesktopBridge>;
    return nimbrelIdle ? followDesktop(nimbrelIdle, apply) : followVisibility(apply);
  }, []);

  return <IdleDataSaverContext value={state}>{children}</IdleDataSaverContext>;
}
