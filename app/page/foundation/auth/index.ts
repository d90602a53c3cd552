export { useAuth, type AuthContextValue } from './auth-context';
export { FirebaseAuthProvider } from './firebase-auth-provider';
