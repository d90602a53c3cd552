import { FirebaseAuthProvider } from '../foundation/auth';
import { IdleDataSaverProvider } from '../foundation/idle';
import { AppRoot } from './app-root';
import { RendererErrorBoundary } from './renderer-error-boundary';

export function AppProviders() {
  return (
    <RendererErrorBoundary>
      <FirebaseAuthProvider>
        <IdleDataSaverProvider>
          <AppRoot />
        </IdleDataSaverProvider>
      </FirebaseAuthProvider>
    </RendererErrorBoundary>
  );
}
