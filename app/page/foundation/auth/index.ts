export { useAuth } from './auth-context';
export { AuthGate } from './auth-gate';
export { FirebaseAuthProvider } from './firebase-auth-provider';
