import type { User } from 'firebase/auth';
import { createContext, use } from 'react';
import type { firebaseWebConfig } from '../firebase';

export interface AuthContextValue {
  user: User | null;
  /** True until the sign-in state is known. */
  loading: boolean;
  configStatus: typeof firebaseWebConfig.status;
  /** Rejects with a user-readable message. */
  signInWithGoogle: () => Promise<void>;
  signOut: () => Promise<void>;
  /** Tokens expire, so call it for each use. Null when signed out. */
  getIdToken: () => Promise<string | null>;
}

export const AuthContext = createContext<AuthContextValue | null>(null);

export function useAuth(): AuthContextValue {
  const context = use(AuthContext);
  if (!context) throw new Error('useAuth must be used inside FirebaseAuthProvider');
  return context;
}
