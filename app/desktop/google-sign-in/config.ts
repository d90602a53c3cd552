import path from 'node:path';
import * as z from 'zod';
import { isPackagedRun } from '../../auth';
import { readEnvTimeoutMs } from '../../platform/environment';
import { readShippedConfig } from '../shipped-config';

const DEFAULT_CALLBACK_PORT = 53682;

export interface GoogleSignInSettings {
  authorizationUrl: string;
  tokenUrl: string;
  clientSecret: string;
  /** The configured port, which may be invalid; null uses any free port. */
  callbackPort: number | null;
  timeoutMs: number;
  /** Writes each sign-in address to this file, for tests and debugging. */
  addressFile: string | null;
  /** A local replacement for Google, which signs in without asking. */
  isLocal: boolean;
}

const localCloudSchema = z.object({
  googleAuthorizationUrl: z.string(),
  googleTokenUrl: z.string(),
  googleClientSecret: z.string(),
});

/** Read when the app starts, because relative paths depend on the working directory. */
export function readGoogleSignInSettings(): GoogleSignInSettings {
  const { env } = process;
  const local = isPackagedRun() ? undefined : env['NIMBREL_LOCAL_CLOUD'];
  const cloud = local ? localCloudSchema.parse(JSON.parse(local)) : null;
  const port =
    env['NIMBREL_GOOGLE_OAUTH_CALLBACK_PORT'] || env['GOOGLE_OAUTH_CALLBACK_PORT'] || null;
  const addressFile = env['NIMBREL_AUTH_DEBUG_URL_FILE'];
  return {
    authorizationUrl:
      cloud?.googleAuthorizationUrl ?? 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenUrl: cloud?.googleTokenUrl ?? 'https://oauth2.googleapis.com/token',
    clientSecret: cloud?.googleClientSecret ?? readClientSecret(),
    callbackPort: port ? Number(port) : cloud ? null : DEFAULT_CALLBACK_PORT,
    timeoutMs: readEnvTimeoutMs(process.env['NIMBREL_AUTH_TIMEOUT_MS'], 300_000),
    addressFile: addressFile ? path.resolve(addressFile) : null,
    isLocal: cloud !== null,
  };
}

function readClientSecret(): string {
  const { env } = process;
  return (
    env['NIMBREL_GOOGLE_OAUTH_CLIENT_SECRET'] ||
    env['GOOGLE_OAUTH_CLIENT_SECRET'] ||
    readShippedConfig('desktop-config.json').googleOAuthClientSecret ||
    readShippedConfig('firebase-config.json').googleOAuthClientSecret ||
    ''
  );
}
