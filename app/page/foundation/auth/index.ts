export { useAuth, type AuthContextValue } from './auth-context';
export { AuthGate } from './auth-gate';
export { FirebaseAuthProvider } from './firebase-auth-provider';
