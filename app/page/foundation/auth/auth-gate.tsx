/*
 * Chooses between the workspace and a sign-in screen from the auth context and the access check,
 * so the children don't mount until access is 'allowed'.
 */
import type { ReactNode } from 'react';
import { useAuth } from './auth-context';
import {
  BlockedScreen,
  CheckingAccessScreen,
  ConfigurationScreen,
  RestoringScreen,
  WelcomeScreen,
} from './auth-screens';
import { AuthShell } from './auth-shell';
import { useBetaAccess } from './use-beta-access';

/** Renders the workspace only for a signed-in user whom the server hasn't denied access. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { user, loading, configStatus } = useAuth();
  const access = useBetaAccess(user);
  if (user && access === 'allowed') return children;

  function chooseScreen() {
    if (!configStatus.configured) {
      return <ConfigurationScreen missingKeys={configStatus.missingKeys} />;
    }
    // Must come before the `user` test: the user is still null during loading, so someone with a
    // saved session would briefly see the welcome screen.
    if (loading) return <RestoringScreen />;
    if (!user) return <WelcomeScreen />;
    return access === 'blocked' ? <BlockedScreen user={user} /> : <CheckingAccessScreen />;
  }
  return <AuthShell>{chooseScreen()}</AuthShell>;
}
