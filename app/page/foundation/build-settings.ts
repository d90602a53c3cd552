/**
 * The page's build-time `VITE_` settings. All are optional and have no default: whoever builds
 * supplies the project's credentials.
 */
const given = import.meta.env as Record<string, string | undefined>;

export const buildSettings = {
  /** The API's address, when that isn't the page's own server. */
  apiAddress: given['VITE_API_ADDRESS'],

  firebase: {
    apiKey: given['VITE_FIREBASE_API_KEY'],
    authDomain: given['VITE_FIREBASE_AUTH_DOMAIN'],
    projectId: given['VITE_FIREBASE_PROJECT_ID'],
    appId: given['VITE_FIREBASE_APP_ID'],
    messagingSenderId: given['VITE_FIREBASE_MESSAGING_SENDER_ID'],
    storageBucket: given['VITE_FIREBASE_STORAGE_BUCKET'],
    /** Usage is measured only when it is set. */
    measurementId: given['VITE_FIREBASE_MEASUREMENT_ID'],
  },
  /** The OAuth client id for the desktop app's browser sign-in. */
  googleOAuthClientId: given['VITE_GOOGLE_OAUTH_CLIENT_ID'],

  telemetryEnabled: given['VITE_TELEMETRY_ENABLED'] !== 'false',
  telemetryErrorEndpoint: given['VITE_TELEMETRY_ERROR_ENDPOINT'],
  analyticsDebug: given['VITE_ANALYTICS_DEBUG'] === 'true',

  appVersion: given['VITE_APP_VERSION']?.trim(),
  buildChannel: given['VITE_BUILD_CHANNEL'] || 'dev',
  /** `production` in a release build. */
  mode: import.meta.env.MODE,

  /** The web site with the terms of service and the privacy policy. */
  legalSite: given['VITE_LEGAL_SITE'],
  /** The embed URL of the getting-started video. */
  getStartedVideo: given['VITE_GET_STARTED_VIDEO'],
  /** Where the help center is hosted, when not by the app itself. */
  helpCenterBaseUrl: given['VITE_HELP_CENTER_BASE_URL'],
  supportChatUrl: given['VITE_SUPPORT_CHAT_URL'],
};
