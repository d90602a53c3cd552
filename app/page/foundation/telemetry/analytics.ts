import type { TelemetryRuntimeConfig } from '../../../shared/desktop-bridge';
import { firebaseWebConfig, getWebFirebaseApp } from '../firebase';
import type { SanitizedParams } from './sanitize';

export interface Analytics {
  logEvent: (name: string, params: SanitizedParams) => void;
  setUserId: (userHash: string | null) => void;
}

/** Returns null where analytics is unavailable; the library isn't loaded then. */
export async function startAnalytics(config: TelemetryRuntimeConfig): Promise<Analytics | null> {
  if (!firebaseWebConfig.options.measurementId) return null;
  const library = await import('firebase/analytics');
  const app = (await library.isSupported()) ? getWebFirebaseApp() : null;
  if (!app) return null;
  // By default the library would report the page's URL, which may contain a symbol.
  const analytics = library.initializeAnalytics(app, {
    config: { send_page_view: false, page_location: window.location.origin },
  });
  library.setAnalyticsCollectionEnabled(analytics, true);
  library.setUserProperties(analytics, {
    platform: config.platform,
    build_channel: config.buildChannel,
    environment: config.environment,
  });
  return {
    logEvent: (name, params) => library.logEvent(analytics, name, params),
    setUserId: (userHash) => library.setUserId(analytics, userHash),
  };
}
