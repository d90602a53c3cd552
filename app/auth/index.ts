export { createBetaAllowlist } from './beta-allowlist';
export { isPackagedRun, isTokenCheckSwitchedOff, readAuthConfig } from './config';
export { readFirebaseConfig, type FirebaseConfig } from './firebase-config';
export { createFirebaseAuthMiddleware } from './firebase-auth-middleware';
