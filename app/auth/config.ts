import path from 'node:path';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT, APP_ROOT } from '../python-runtime';
import { readFirebaseConfig } from './firebase-config';

/** Accepts fewer words than other switches, because these affect security. */
function isSwitchedOn(text: string | undefined): boolean {
  return /^(1|true|yes)$/i.test(text?.trim() ?? '');
}

/** Whether the app is packaged, as set by the desktop process. */
export function isPackagedRun(): boolean {
  return isSwitchedOn(process.env['NIMBREL_IS_PACKAGED']);
}

function firstText(...texts: (string | undefined)[]): string {
  return texts.map((text) => text?.trim()).find(Boolean) ?? '';
}

export function readAuthConfig() {
  const { env } = process;
  const candidates = (configured: string | undefined, name: string) =>
    [configured, path.join(APP_FILES_ROOT, name), path.join(APP_ROOT, name)].filter(
      (file): file is string => Boolean(file),
    );
  const firebase = readFirebaseConfig(
    candidates(env['FIREBASE_CONFIG_FILE'], 'firebase-config.json'),
    createLogger('Auth'),
  );
  return {
    firebase,
    /** Empty when no Firebase project is configured. */
    projectId: firstText(
      env['FIREBASE_PROJECT_ID'],
      env['VITE_FIREBASE_PROJECT_ID'],
      firebase.projectId,
    ),
    /** The paths to try for the allow-list, in order. */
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

/** Whether requests pass without a token, for development. See `isTokenCheckBypassed`. */
export function isTokenCheckSwitchedOff(): boolean {
  return isSwitchedOn(process.env['FIREBASE_AUTH_BYPASS']);
}

/** Like `isTokenCheckSwitchedOff`, but throws in a packaged app, which must check tokens. */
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
 * Returns the expected issuer of a project's ID tokens and the URL of its public keys. An
 * environment variable can point a development run to a local stand-in. A packaged app ignores it,
 * since it would bypass the sign-in.
 */
export function readTokenIssuer(projectId: string): { issuer: string; keysUrl: string } {
  const env = isPackagedRun() ? {} : process.env;
  return {
    issuer: `https://securetoken.google.com/${projectId}`,
    keysUrl:
      env['FIREBASE_TOKEN_KEYS_URL'] ||
      'https://www.googleapis.com/service_accounts/v1/jwk/securetoken@system.gserviceaccount.com',
  };
}
