import { useEffect, useState } from 'react';
import { loadCopilotAlerts, subscribeCopilotAlerts, type CopilotAlert } from './alert-store';

/** Returns the user's current alerts, newest first. */
export function useCopilotAlerts(): CopilotAlert[] {
  const [alerts, setAlerts] = useState<CopilotAlert[]>([]);
  useEffect(() => {
    const read = () => setAlerts(loadCopilotAlerts());
    read();
    return subscribeCopilotAlerts(read);
  }, []);
  return alerts;
}
