/*
 * Copies the signed-in user's account data to their Firestore document. `syncUserProfile`
 * remembers the latest sign-in in a module variable and starts a write only when that changes; the
 * write runs in the background, so a failure is logged and reported but doesn't disturb the
 * sign-in.
 */
import type { User } from 'firebase/auth';
import { toMilliseconds } from '../../../shared/value-readers';
import { loadFirestore } from '../firebase';
import { createLogger } from '../logger';
import { reportError } from '../telemetry';

const logger = createLogger('Firestore');

/** Firestore stores a `Date` as a timestamp. */
function toDate(time: string | undefined): Date | null {
  const milliseconds = toMilliseconds(time);
  return milliseconds === null ? null : new Date(milliseconds);
}

/** Updates the user's profile document, keeping the fields that others wrote. */
async function writeUserProfile(user: User): Promise<void> {
  const { deleteField, doc, getFirestoreDb, serverTimestamp, setDoc } = await loadFirestore();
  const documents = getFirestoreDb();
  if (!documents) throw new Error('Firestore is not configured for this build.');
  const providerIds = user.providerData.map(({ providerId }) => providerId).filter(Boolean);
  const { creationTime, lastSignInTime } = user.metadata;
  // A missing creation time falls back to the server's time, whereas a missing last sign-in is
  // stored as null.
  const profile = {
    uid: user.uid,
    email: user.email,
    emailVerified: user.emailVerified,
    displayName: user.displayName,
    photoURL: user.photoURL,
    primaryProviderId: providerIds[0] ?? null,
    authProviderIds: providerIds,
    createdAt: toDate(creationTime) ?? serverTimestamp(),
    authLastSignInAt: toDate(lastSignInTime),
    lastLoginAt: serverTimestamp(),
    diagnosticProfileSyncedAt: serverTimestamp(),
    // Legacy field names.
    supportProfileSyncedAt: deleteField(),
    supportStrategySyncedAt: deleteField(),
    updatedAt: serverTimestamp(),
  };
  // `merge` keeps fields not listed above, and `setDoc` accepts `deleteField` only with it.
  await setDoc(doc(documents, 'users', user.uid), profile, { merge: true });
}

let writtenSignIn = '';

/** Writes the profile once per sign-in, and retries on the next call after a failure. */
export function syncUserProfile(user: User | null): void {
  // The sign-in time is part of the key, so the same user signing in again later is written again.
  // Signed out is the empty key, which also makes the next sign-in count as new.
  const signIn = user ? `${user.uid}:${user.metadata.lastSignInTime ?? ''}` : '';
  if (signIn === writtenSignIn) return;
  // Set before the write starts, so that a second call in the meantime doesn't write twice.
  writtenSignIn = signIn;
  if (!user) return;
  writeUserProfile(user).catch((error: unknown) => {
    // Cleared only if no other sign-in has followed, whose own write would otherwise be repeated.
    if (writtenSignIn === signIn) writtenSignIn = '';
    logger.warn('Failed to sync signed-in user profile:', error);
    reportError(error, {
      source: 'renderer',
      severity: 'warning',
      context: { feature: 'auth', action: 'sync_user_profile', status: 'failed' },
    });
  });
}
