export { getWebFirebaseApp } from './app';
export { firebaseWebConfig, googleOAuthClientId, localCloud } from './config';

/** Loads Firestore on first use: the first screen doesn't wait for its 80 kB. */
export const loadFirestore = () => import('./firestore');
