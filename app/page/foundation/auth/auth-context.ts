import type { User } from 'firebase/auth';
import { createContext, use } from 'react';
import type { FirebaseConfigStatus } from '../firebase';

export interface AuthContextValue {
  /** Null while nobody is signed in. */
  user: User | null;
  /** Until it is known whether somebody is still signed in. */
  loading: boolean;
  configStatus: FirebaseConfigStatus;
  /** Fails with a message for the user. */
  signInWithGoogle: () => Promise<void>;
  signOut: () => Promise<void>;
  /** Valid for some time: ask anew for each use. Null while nobody is signed in. */
  getIdToken: () => Promise<string | null>;
}

export const AuthContext = createContext<AuthContextValue | null>(null);

export function useAuth(): AuthContextValue {
  const context = use(AuthContext);
  if (!context) throw new Error('useAuth must be used inside FirebaseAuthProvider');
  return context;
}
