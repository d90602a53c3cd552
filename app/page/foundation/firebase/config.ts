import type { FirebaseOptions } from 'firebase/app';
import { LOCAL_CLOUD_ELEMENT_ID, type LocalCloud } from '../../../shared/local-cloud';
import { buildSettings } from '../build-settings';

/** Required for sign-in. */
const requiredSettings = {
  apiKey: 'VITE_FIREBASE_API_KEY',
  authDomain: 'VITE_FIREBASE_AUTH_DOMAIN',
  projectId: 'VITE_FIREBASE_PROJECT_ID',
  appId: 'VITE_FIREBASE_APP_ID',
};

function readLocalCloud(): LocalCloud | null {
  // Tests of plain logic run without a document.
  const text = globalThis.document?.getElementById(LOCAL_CLOUD_ELEMENT_ID)?.textContent;
  return text ? (JSON.parse(text) as LocalCloud) : null;
}

function checkOptions(options: FirebaseOptions) {
  /** The required build settings that are empty. */
  const missingKeys = Object.entries(requiredSettings)
    .filter(([option]) => !options[option as keyof FirebaseOptions])
    .map(([, setting]) => setting);
  return { configured: missingKeys.length === 0, missingKeys };
}

/** The local cloud, used when no Firebase project is configured. */
export const localCloud = readLocalCloud();

const options: FirebaseOptions = localCloud?.firebaseOptions ?? buildSettings.firebase;

export const firebaseWebConfig = { options, status: checkOptions(options) };

/** The OAuth client id for the desktop app's sign-in. */
export const googleOAuthClientId = localCloud?.googleClientId ?? buildSettings.googleOAuthClientId;
