import { connectAuthEmulator, getAuth, type Auth } from 'firebase/auth';
import { getWebFirebaseApp, localCloud } from '../firebase';

let auth: Auth | undefined;

/** The page's sign-in; null when the build names no Firebase project. */
export function getWebAuth(): Auth | null {
  const app = getWebFirebaseApp();
  if (!app) return null;
  if (!auth) {
    auth = getAuth(app);
    if (localCloud) connectAuthEmulator(auth, localCloud.url, { disableWarnings: true });
  }
  return auth;
}
