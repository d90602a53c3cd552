/*
 * Starts and ends the Firebase session. The desktop browser and the local cloud each yield a
 * Google credential, which `signInWith` exchanges for a session, while the pop-up creates the
 * session itself. The new user isn't returned but reaches the app through the auth state listener.
 * Failures go to the caller, and the login and logout events are sent only after success.
 */
import {
  GoogleAuthProvider,
  signInWithCredential,
  signInWithPopup,
  signOut as endSession,
  type Auth,
} from 'firebase/auth';
import type { DesktopBridge, GoogleSignInCredential } from '../../../shared/desktop-bridge';
import { googleOAuthClientId, localCloud } from '../firebase';
import { createLogger } from '../logger';
import { reportError, trackEvent } from '../telemetry';
import { getWebAuth } from './web-auth';
import { withTimeout } from '../with-timeout';

/** Time for the user to choose an account in the browser. */
const BROWSER_TIMEOUT_MS = 300_000;
/**
 * Applies to each step separately: a local sign-in may take 30 s for the credential and another 30
 * s for the exchange.
 */
const CREDENTIAL_TIMEOUT_MS = 30_000;

const logger = createLogger('Auth');

async function signInWith(auth: Auth, credential: GoogleSignInCredential): Promise<void> {
  const { idToken, accessToken } = credential;
  await withTimeout(
    signInWithCredential(auth, GoogleAuthProvider.credential(idToken, accessToken)),
    CREDENTIAL_TIMEOUT_MS,
    'Firebase credential sign-in timed out.',
  );
}

/** Fetches a credential from the local cloud, since Google's pop-up needs the internet. */
async function fetchLocalCredential(address: string): Promise<GoogleSignInCredential> {
  // The signal also covers reading the body below, so a reply that stalls halfway fails too.
  const signal = AbortSignal.timeout(CREDENTIAL_TIMEOUT_MS);
  const reply = await fetch(address, { method: 'POST', signal });
  // `fetch` resolves on error statuses as well, so without this test an error body would pass as a
  // credential.
  if (!reply.ok) throw new Error(`The local sign-in answered with status ${reply.status}.`);
  return (await reply.json()) as GoogleSignInCredential;
}

/** Signs in through the system browser in the desktop app, otherwise in the page. */
export async function signInWithGoogle(): Promise<void> {
  const auth = getWebAuth();
  if (!auth) throw new Error('Firebase is not configured for this build.');

  const { nimbrelAuth } = window as Partial<DesktopBridge>;
  // Needs both the bridge and a client ID. A desktop app without the ID goes on to the local cloud
  // or the pop-up.
  if (nimbrelAuth && googleOAuthClientId) {
    logger.info('Starting external browser Google sign-in.');
    const credential = await withTimeout(
      nimbrelAuth.startGoogleSignIn({ clientId: googleOAuthClientId }),
      BROWSER_TIMEOUT_MS,
      'Google browser sign-in timed out.',
    );
    logger.info('External browser Google sign-in returned a credential.');
    await signInWith(auth, credential);
    logger.info('Firebase credential sign-in completed.');
  } else if (localCloud) {
    await signInWith(auth, await fetchLocalCredential(localCloud.googleCredentialUrl));
  } else {
    const provider = new GoogleAuthProvider();
    // Makes Google show the account chooser even with one active account. Otherwise someone
    // leaving BlockedScreen could be signed in with the same account again.
    provider.setCustomParameters({ prompt: 'select_account' });
    await signInWithPopup(auth, provider);
  }
  trackEvent('login', { feature: 'auth', action: 'google_sign_in', status: 'success' });
}

export async function signOut(): Promise<void> {
  const auth = getWebAuth();
  if (!auth) return;
  try {
    await endSession(auth);
  } catch (error) {
    reportError(error, {
      source: 'renderer',
      context: { feature: 'auth', action: 'sign_out', status: 'failed' },
    });
    // Thrown again after the report, so that the caller learns that the session hasn't ended.
    throw error;
  }
  trackEvent('logout', { feature: 'auth', action: 'sign_out', status: 'success' });
}
