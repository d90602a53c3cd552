import {
  browserLocalPersistence,
  browserPopupRedirectResolver,
  connectAuthEmulator,
  indexedDBLocalPersistence,
  initializeAuth,
  type Auth,
} from 'firebase/auth';
import { getWebFirebaseApp, localCloud } from '../firebase';

let auth: Auth | undefined;

/** Returns Firebase Auth, or null when no Firebase project is configured. */
export function getWebAuth(): Auth | null {
  const app = getWebFirebaseApp();
  if (!app) return null;
  if (!auth) {
    auth = initializeAuth(app, {
      // The first one from the start: Firebase follows the other windows' sign-outs only there.
      persistence: [browserLocalPersistence, indexedDBLocalPersistence],
      popupRedirectResolver: browserPopupRedirectResolver,
    });
    if (localCloud) connectAuthEmulator(auth, localCloud.url, { disableWarnings: true });
  }
  return auth;
}
