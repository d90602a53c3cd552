export { getFirestoreDb, getWebFirebaseApp } from './app';
export {
  firebaseWebConfig,
  googleOAuthClientId,
  localCloud,
  type FirebaseConfigStatus,
} from './config';
