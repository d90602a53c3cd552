import path from 'node:path';
import { readAuthConfig } from '../app/auth/config';
import { createLogger } from '../app/platform/logger';
import { APP_ROOT } from '../app/python-runtime';
import type { LocalCloud } from '../app/shared/local-cloud';
import { demoAccount, startCloudStandIn, type CloudStandIn } from '../stand-ins/cloud';

/** What runs from the source write stays out of what ships. */
export const runFolder = path.join(APP_ROOT, 'run');

/** Starts a cloud on this computer where no Firebase project is configured, else answers null. */
export async function startCloudWhereNeeded(): Promise<CloudStandIn | null> {
  const { projectId } = readAuthConfig({
    appRoot: APP_ROOT,
    appFilesRoot: APP_ROOT,
    logger: createLogger('Auth'),
  });
  return projectId ? null : startCloudStandIn({ folder: path.join(runFolder, 'cloud') });
}

/** Points the app at a cloud on this computer. */
export function pointAtCloud(
  cloud: CloudStandIn,
  firstRun: Pick<LocalCloud, 'firstWatchlist' | 'skipsOnboarding'> = {},
): NodeJS.ProcessEnv {
  // Nobody is asked to choose an account: there is one.
  const signIn = new URL(cloud.googleAuthorizationUrl);
  signIn.searchParams.set('choice', demoAccount.email);
  return {
    FIREBASE_PROJECT_ID: cloud.projectId,
    FIREBASE_TOKEN_KEYS_URL: cloud.tokenKeysUrl,
    NIMBREL_LOCAL_CLOUD: JSON.stringify({
      ...cloud,
      serviceAccount: undefined,
      googleAuthorizationUrl: signIn.href,
      ...firstRun,
    }),
  };
}
