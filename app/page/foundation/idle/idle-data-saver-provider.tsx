import { useEffect, useState, type ReactNode } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { followDesktop } from '../follow-desktop';
import {
  defaultIdleState,
  defaultIdleTimeoutMs,
  IdleDataSaverContext,
  normalizeIdleState,
  type IdleState,
} from './idle-state';

type Apply = (state: IdleState) => void;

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
    if (!nimbrelIdle) return followVisibility(apply);
    return followDesktop(nimbrelIdle.getState, nimbrelIdle.onStateChange, (raw) =>
      apply(normalizeIdleState(raw)),
    );
  }, []);

  return <IdleDataSaverContext value={state}>{children}</IdleDataSaverContext>;
}
