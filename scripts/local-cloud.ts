import { userInfo } from 'node:os';
import path from 'node:path';
import { readAuthConfig } from '../app/auth/config';
import { createLogger } from '../app/platform/logger';
import { APP_ROOT } from '../app/python-runtime';
import type { LocalCloud } from '../app/shared/local-cloud';
import {
  demoAccount,
  startCloudStandIn,
  type CloudStandIn,
  type GoogleAccount,
} from '../stand-ins/cloud';

/** What runs from the source write stays out of what ships. */
export const runFolder = path.join(APP_ROOT, 'run');

function readSystemUserName(): string {
  try {
    return userInfo().username;
  } catch {
    // In containers a user may have a number only.
    return 'user';
  }
}

/** The system's user, who is signed in where no Firebase project is configured. */
function createSystemAccount(name = readSystemUserName()): GoogleAccount {
  const mailbox = name.replaceAll(/[^\w.-]+/g, '-');
  return { name, email: `${mailbox}@localhost`, emailVerified: true, picture: null };
}

const systemAccount = createSystemAccount();

/** Starts a cloud on this computer where no Firebase project is configured, else answers null. */
export async function startCloudWhereNeeded(): Promise<CloudStandIn | null> {
  const { projectId } = readAuthConfig({
    appRoot: APP_ROOT,
    appFilesRoot: APP_ROOT,
    logger: createLogger('Auth'),
  });
  if (projectId) return null;
  return startCloudStandIn({ folder: path.join(runFolder, 'cloud'), accounts: [systemAccount] });
}

/** Points the app at a cloud on this computer, where the system's user signs in. */
export const pointAtOwnCloud = (cloud: CloudStandIn): NodeJS.ProcessEnv =>
  pointAtCloud(cloud, { userName: systemAccount.name }, systemAccount);

/** Points the app at a cloud on this computer. */
export function pointAtCloud(
  cloud: CloudStandIn,
  firstRun: Pick<LocalCloud, 'firstWatchlist' | 'skipsOnboarding' | 'userName'>,
  account = demoAccount,
): NodeJS.ProcessEnv {
  // Nobody is asked to choose an account: there is one.
  const signIn = new URL(cloud.googleAuthorizationUrl);
  signIn.searchParams.set('choice', account.email);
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
