import { connectAuthEmulator, getAuth, type Auth } from 'firebase/auth';
import { getWebFirebaseApp, localCloud } from '../firebase';

let auth: Auth | undefined;

/** Returns Firebase Auth, or null when no Firebase project is configured. */
export function getWebAuth(): Auth | null {
  const app = getWebFirebaseApp();
  if (!app) return null;
  if (!auth) {
    auth = getAuth(app);
    if (localCloud) connectAuthEmulator(auth, localCloud.url, { disableWarnings: true });
  }
  return auth;
}
