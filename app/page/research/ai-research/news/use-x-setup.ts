import { useEffect, useState } from 'react';
import type { RealtimeNewsSetupStatus } from '../../../../shared/realtime-news';
import { isRecord } from '../../../../shared/value-readers';
import { ApiRequestError, requestErrorMessage, tradingApi } from '../../../foundation/api';

export type XSetup = ReturnType<typeof useXSetup>;

/** The login state of the news feed's X session, loaded once per visit, and the login action. */
export function useXSetup() {
  const [setup, setSetup] = useState<RealtimeNewsSetupStatus | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    tradingApi.getRealtimeNewsSetup().then(setSetup, (failure: unknown) => {
      setError(requestErrorMessage(failure, 'Failed to load X news setup.'));
    });
  }, []);

  /** The reply to a failed login also has the session's state. */
  function adoptSetup(reply: unknown): void {
    if (isRecord(reply) && reply.setup) setSetup(reply.setup as RealtimeNewsSetupStatus);
  }

  async function connectXNews(handles: string[]): Promise<void> {
    setBusy(true);
    setError(null);
    try {
      adoptSetup(await tradingApi.openXLoginForNewsCatalyst({ handles }));
    } catch (failure) {
      if (failure instanceof ApiRequestError) adoptSetup(failure.body);
      setError(requestErrorMessage(failure, 'Failed to complete X login.'));
    }
    setBusy(false);
  }

  return { setup, busy, error, connectXNews };
}
