import { getApp, getApps, initializeApp, type FirebaseApp } from 'firebase/app';
import { firebaseWebConfig } from './config';

/** Null when no Firebase project is configured. */
export function getWebFirebaseApp(): FirebaseApp | null {
  if (!firebaseWebConfig.status.configured) return null;
  return getApps().length > 0 ? getApp() : initializeApp(firebaseWebConfig.options);
}
