import path from 'node:path';
import type { Logger } from '../platform/logger';
import { readFirebaseConfig, type FirebaseConfig } from './firebase-config';

/** Narrower than other switches: only these words open or close a door here. */
function isSwitchedOn(text: string | undefined): boolean {
  return /^(1|true|yes)$/i.test(text?.trim() ?? '');
}

/** As the desktop process tells. */
export function isPackagedRun(): boolean {
  return isSwitchedOn(process.env['NIMBREL_IS_PACKAGED']);
}

function firstText(...texts: (string | undefined)[]): string {
  return texts.map((text) => text?.trim()).find(Boolean) ?? '';
}

export interface AuthConfig {
  firebase: FirebaseConfig;
  /** Empty when no Firebase project is configured. */
  projectId: string;
  /** Where the allow-list may lie, best first. */
  betaAllowlistFiles: string[];
}

/**
 * Read when the server is built; a change needs a restart. The roots are given, because the desktop
 * process uses this area before it has settled where the app's folders are.
 */
export function readAuthConfig(given: {
  appFilesRoot: string;
  appRoot: string;
  logger: Logger;
}): AuthConfig {
  const { env } = process;
  const { appFilesRoot, appRoot, logger } = given;
  const candidates = (configured: string | undefined, name: string) =>
    [configured, path.join(appFilesRoot, name), path.join(appRoot, name)].filter(
      (file): file is string => Boolean(file),
    );
  const firebase = readFirebaseConfig(
    candidates(env['FIREBASE_CONFIG_FILE'], 'firebase-config.json'),
    logger,
  );
  return {
    firebase,
    projectId: firstText(
      env['FIREBASE_PROJECT_ID'],
      env['VITE_FIREBASE_PROJECT_ID'],
      firebase.projectId,
    ),
    betaAllowlistFiles: candidates(env['BETA_ALLOWLIST_FILE'], 'beta-allowlist.json'),
  };
}

export function readBetaSettings() {
  const { env } = process;
  return {
    allowedEmails: env['BETA_ALLOWED_EMAILS'] ?? '',
    allowlistUrl: env['BETA_ALLOWLIST_URL'] ?? '',
    isEnforced: isSwitchedOn(env['BETA_ALLOWLIST_ENFORCED']),
  };
}

/** Whether calls pass without a token, as a developer may wish. No packaged app may run so. */
export function isTokenCheckSwitchedOff(): boolean {
  return isSwitchedOn(process.env['FIREBASE_AUTH_BYPASS']);
}

/** The same, but fails in a packaged app. */
export function isTokenCheckBypassed(): boolean {
  const isBypassed = isTokenCheckSwitchedOff();
  if (isBypassed && isPackagedRun()) {
    throw new Error(
      'FIREBASE_AUTH_BYPASS is not allowed in packaged builds. Remove the environment variable and restart.',
    );
  }
  return isBypassed;
}

/**
 * Who signs a project's ID tokens, and where the keys are. The settings point an unpackaged run at
 * a local cloud; a packaged app ignores them, because they would lead around its sign-in.
 */
export function readTokenIssuer(projectId: string): { issuer: string; keysUrl: string } {
  const env = isPackagedRun() ? {} : process.env;
  return {
    issuer: env['FIREBASE_TOKEN_ISSUER'] || `https://securetoken.google.com/${projectId}`,
    keysUrl:
      env['FIREBASE_TOKEN_KEYS_URL'] ||
      'https://www.googleapis.com/service_accounts/v1/jwk/securetoken@system.gserviceaccount.com',
  };
}
