import { useEffect, useState } from 'react';
import { loadCopilotAlerts, subscribeCopilotAlerts, type CopilotAlert } from './alert-store';

/** The user's alerts as they stand, newest first. */
export function useCopilotAlerts(): CopilotAlert[] {
  const [alerts, setAlerts] = useState<CopilotAlert[]>([]);
  useEffect(() => {
    const read = () => setAlerts(loadCopilotAlerts());
    read();
    return subscribeCopilotAlerts(read);
  }, []);
  return alerts;
}
