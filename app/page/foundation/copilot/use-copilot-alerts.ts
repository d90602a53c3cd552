import { useEffect, useState } from 'react';
import { loadCopilotAlerts, subscribeCopilotAlerts, type CopilotAlert } from './alert-store';

/** Alerts also end while the app stays open. */
const CHECK_EXPIRY_EVERY_MS = 60_000;

/** Returns the user's current alerts, newest first. */
export function useCopilotAlerts(): CopilotAlert[] {
  const [alerts, setAlerts] = useState<CopilotAlert[]>([]);
  useEffect(() => {
    const read = () => setAlerts(loadCopilotAlerts());
    read();
    const unsubscribe = subscribeCopilotAlerts(read);
    // Loading announces those that have expired.
    const timer = setInterval(loadCopilotAlerts, CHECK_EXPIRY_EVERY_MS);
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }, []);
  return alerts;
}
