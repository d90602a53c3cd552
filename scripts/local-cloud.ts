import type { LocalCloud } from '../app/shared/local-cloud';
import { demoAccount, type CloudStandIn } from '../stand-ins/cloud';

/** Points the app at a cloud on this computer, where no Firebase project is configured. */
export function pointAtCloud(
  cloud: CloudStandIn,
  { firstWatchlist }: Pick<LocalCloud, 'firstWatchlist'> = {},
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
      firstWatchlist,
    }),
  };
}
