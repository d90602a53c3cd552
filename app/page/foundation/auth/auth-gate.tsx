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

/** Opens the workspace only to a signed-in user whom the server doesn't refuse. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { user, loading, configStatus } = useAuth();
  const access = useBetaAccess(user);
  if (user && access === 'allowed') return children;

  function chooseScreen() {
    if (!configStatus.configured) {
      return <ConfigurationScreen missingKeys={configStatus.missingKeys} />;
    }
    if (loading) return <RestoringScreen />;
    if (!user) return <WelcomeScreen />;
    return access === 'blocked' ? <BlockedScreen user={user} /> : <CheckingAccessScreen />;
  }
  return <AuthShell>{chooseScreen()}</AuthShell>;
}
