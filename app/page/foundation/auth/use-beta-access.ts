/*
 * Asks the server about each newly signed-in user and treats every outcome as 'allowed' except a
 * 403 with the denial code. The answer is stored together with its user, so it can't be applied to
 * another account.
 */
import type { User } from 'firebase/auth';
import { useEffect, useState } from 'react';
import type { ApiErrorReply } from '../../../shared/api';
import { authenticatedFetch } from '../api';
import { createLogger } from '../logger';

export type BetaAccess = 'checking' | 'allowed' | 'blocked';

const ANSWER_TIMEOUT_MS = 15_000;
const logger = createLogger('Auth');

async function isRefused(signal: AbortSignal): Promise<boolean> {
  const reply = await authenticatedFetch('/api/auth/me', {
    signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_TIMEOUT_MS)]),
  });
  if (reply.status !== 403) return false;
  // A 403 without a JSON body gives null here and so doesn't count as a denial.
  const refusal = (await reply.json().catch(() => null)) as ApiErrorReply | null;
  return refusal?.code === 'BETA_ACCESS_DENIED';
}

/** Only an explicit denial blocks: the server checks each call again. */
async function checkAccess(signal: AbortSignal): Promise<BetaAccess> {
  try {
    if (!(await isRefused(signal))) return 'allowed';
    logger.info('Beta access denied for the signed-in account.');
    return 'blocked';
  } catch (error) {
    // An abort comes from a changed user or an unmount and isn't worth a warning; a timeout leaves
    // this signal untouched and is logged.
    if (!signal.aborted) logger.warn('Beta access check failed:', error);
    return 'allowed';
  }
}

/** Returns whether the server grants this account access. Checked again on each sign-in. */
export function useBetaAccess(user: User | null): BetaAccess {
  const [answer, setAnswer] = useState<{ user: User; access: BetaAccess } | null>(null);

  useEffect(() => {
    if (!user) return;
    const gone = new AbortController();
    void checkAccess(gone.signal).then((access) => {
      if (!gone.signal.aborted) setAnswer({ user, access });
    });
    return () => gone.abort();
  }, [user]);

  // After a change of account the old answer is still in state for a while. Comparing users turns
  // it into 'checking' at once, before the effect has run.
  return user && answer?.user === user ? answer.access : 'checking';
}
