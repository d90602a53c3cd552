import { userInfo } from 'node:os';
import path from 'node:path';
import { readAuthConfig } from '../app/auth/config';
import { APP_ROOT } from '../app/python-runtime';
import type { LocalCloud } from '../app/shared/local-cloud';
import {
  demoAccount,
  startCloudStandIn,
  type CloudStandIn,
  type GoogleAccount,
} from '../stand-ins/cloud';

/** Data of development runs, which is never packaged. */
export const runFolder = path.join(APP_ROOT, 'run');

function readSystemUserName(): string {
  try {
    return userInfo().username;
  } catch {
    // In containers, a user may have an id but no name.
    return 'user';
  }
}

const name = readSystemUserName();
const email = `${name.replaceAll(/[^\w.-]+/g, '-')}@localhost`;
/** The system's user, who is signed in if no Firebase project is configured. */
const systemAccount: GoogleAccount = { name, email, emailVerified: true, picture: null };

/** Starts a local cloud if no Firebase project is configured, else returns null. */
export async function startCloudWhereNeeded(): Promise<CloudStandIn | null> {
  const { projectId } = readAuthConfig();
  if (projectId) return null;
  return startCloudStandIn({ folder: path.join(runFolder, 'cloud'), accounts: [systemAccount] });
}

/** Environment that makes the app use a local cloud, signed in as the system's user. */
export const pointAtOwnCloud = (cloud: CloudStandIn): NodeJS.ProcessEnv =>
  pointAtCloud(cloud, { userName: systemAccount.name }, systemAccount);

/** Environment that makes the app use a local cloud. */
export function pointAtCloud(
  cloud: CloudStandIn,
  firstRun: Pick<LocalCloud, 'firstWatchlist' | 'skipsOnboarding' | 'userName'>,
  account = demoAccount,
): NodeJS.ProcessEnv {
  // There is only one account, so none needs to be chosen.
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
