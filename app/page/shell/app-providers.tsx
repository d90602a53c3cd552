/*
 * Nests the app's providers around `AppRoot`. The error boundary is outermost, so that it also
 * catches a provider that fails to render; the auth provider sits inside translation.
 */
import { FirebaseAuthProvider } from '../foundation/auth';
import { I18nProvider } from '../foundation/i18n';
import { IdleDataSaverProvider } from '../foundation/idle';
import { AppRoot } from './app-root';
import { RendererErrorBoundary } from './renderer-error-boundary';

export function AppProviders() {
  return (
    <RendererErrorBoundary>
      <I18nProvider>
        <FirebaseAuthProvider>
          <IdleDataSaverProvider>
            <AppRoot />
          </IdleDataSaverProvider>
        </FirebaseAuthProvider>
      </I18nProvider>
    </RendererErrorBoundary>
  );
}
