import { getApp, getApps, initializeApp, type FirebaseApp } from 'firebase/app';
import { connectFirestoreEmulator, getFirestore, type Firestore } from 'firebase/firestore/lite';
import { firebaseWebConfig, localCloud } from './config';

/** Null when the build names no Firebase project. */
export function getWebFirebaseApp(): FirebaseApp | null {
  if (!firebaseWebConfig.status.configured) return null;
  return getApps().length > 0 ? getApp() : initializeApp(firebaseWebConfig.options);
}

let documents: Firestore | undefined;

/** Where the user's documents are kept; null when the build names no Firebase project. */
export function getFirestoreDb(): Firestore | null {
  const app = getWebFirebaseApp();
  if (!app) return null;
  if (!documents) {
    documents = getFirestore(app);
    if (localCloud) {
      const { hostname, port } = new URL(localCloud.url);
      connectFirestoreEmulator(documents, hostname, Number(port));
    }
  }
  return documents;
}
