/*
 * Subscribes to Firebase's sign-in state on mount and shares it through AuthContext. Each change
 * updates the session, then goes to support data, the profile sync and telemetry. Tokens are read
 * from Firebase rather than from React state, so API calls don't depend on a render.
 */
import { onAuthStateChanged, type User } from 'firebase/auth';
import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { setApiTokenProvider } from '../api/token';
import { firebaseWebConfig } from '../firebase';
import { createLogger } from '../logger';
import { setSupportDataUser } from '../support';
import { setTelemetryUser } from '../telemetry';
import { AuthContext } from './auth-context';
import { signInWithGoogle, signOut } from './sign-in';
import { syncUserProfile } from './user-profile';
import { getWebAuth } from './web-auth';

/**
 * Gives null when Firebase isn't configured or nobody is signed in. Firebase renews an expired
 * token during this call.
 */
async function getIdToken(): Promise<string | null> {
  return (await getWebAuth()?.currentUser?.getIdToken()) ?? null;
}

/** Provides the signed-in user, and supplies that user's token to API calls. */
export function FirebaseAuthProvider({ children }: { children: ReactNode }) {
  // Without a configuration, loading starts as false: the effect returns before subscribing, so
  // nothing would ever end it.
  const [session, setSession] = useState<{ user: User | null; loading: boolean }>({
    user: null,
    loading: firebaseWebConfig.status.configured,
  });

  // The token provider is registered before the listener, because a reported user starts the
  // access check, which calls the API.
  useEffect(() => {
    const auth = getWebAuth();
    if (!auth) return;
    setApiTokenProvider(getIdToken);
    const unsubscribe = onAuthStateChanged(auth, (user) => {
      setSession({ user, loading: false });
      setSupportDataUser(user);
      syncUserProfile(user);
      setTelemetryUser(user?.uid ?? null).catch((error: unknown) =>
        createLogger('Telemetry').warn('Failed to set telemetry user:', error),
      );
    });
    // The token provider stays registered: a crash unmounts this, and its report needs the token.
    return unsubscribe;
  }, []);

  const context = useMemo(
    () => ({
      ...session,
      configStatus: firebaseWebConfig.status,
      signInWithGoogle,
      signOut,
      getIdToken,
    }),
    [session],
  );
  return <AuthContext value={context}>{children}</AuthContext>;
}
