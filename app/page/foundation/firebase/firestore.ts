/** Everything the page uses of Firestore. Reached through `loadFirestore`, as a chunk of its own. */
import { connectFirestoreEmulator, getFirestore, type Firestore } from 'firebase/firestore/lite';
import { getWebFirebaseApp } from './app';
import { localCloud } from './config';

export {
  addDoc,
  collection,
  deleteField,
  doc,
  getDocs,
  limit,
  orderBy,
  query,
  serverTimestamp,
  setDoc,
  updateDoc,
} from 'firebase/firestore/lite';

let documents: Firestore | undefined;

/** Returns Firestore, or null when no Firebase project is configured. */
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
