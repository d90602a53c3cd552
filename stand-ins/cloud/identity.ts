/*
 * Answers Firebase Authentication's REST calls for signing in, looking up a user and renewing
 * tokens. Sign-in checks a Google ID token, records the user in the shared state and issues an ID
 * token with a refresh token. The other routes verify one of these and find the user by its `sub`
 * claim. Issued tokens aren't stored, so a token is accepted on its signature and claims, as long
 * as its user exists.
 */
import { Router, urlencoded, type RequestHandler } from 'express';
import { errors } from 'jose';
import * as z from 'zod';
import { googleIdOf, userIdOf, type CloudUser, type GoogleAccount } from './accounts';
import type { CloudContext } from './context';
import { CloudError } from './errors';
import { readGoogleIdToken } from './google-tokens';
import { parseBody } from './parse-body';

/**
 * ID tokens and refresh tokens have the same issuer and signer, so the audience is what keeps one
 * from being used as the other.
 */
const refreshAudience = 'refresh';

/**
 * Other properties that the client sends are ignored, but `returnSecureToken` must be true, as the
 * answer always contains tokens.
 */
const signInSchema = z.object({ postBody: z.string(), returnSecureToken: z.literal(true) });
const lookupSchema = z.object({ idToken: z.string() });
const refreshSchema = z.object({
  grant_type: z.literal('refresh_token'),
  refresh_token: z.string(),
});

/** Claims of a user's ID token in Firebase's format. */
export function idTokenClaims(cloud: CloudContext, user: CloudUser) {
  // The state keeps milliseconds, while token times are whole seconds; hence the divisions here
  // and for `auth_time`.
  const seconds = Math.floor(cloud.now() / 1000);
  return {
    iss: cloud.issuer,
    aud: cloud.projectId,
    sub: user.uid,
    user_id: user.uid,
    auth_time: Math.floor(user.lastSignInAt / 1000),
    iat: seconds,
    exp: seconds + cloud.idTokenSeconds,
    name: user.name,
    ...(user.picture ? { picture: user.picture } : {}),
    email: user.email,
    email_verified: user.emailVerified,
    firebase: {
      identities: { 'google.com': [user.googleId], email: [user.email] },
      sign_in_provider: 'google.com',
    },
  };
}

/** Signs an account in: creates or updates its user. */
export function recordSignIn(cloud: CloudContext, account: GoogleAccount) {
  // The user's key derives from the email address alone. An account with another address is
  // therefore another user, even under the same name.
  const googleId = googleIdOf(account.email);
  const uid = userIdOf(googleId);
  // Must be read before the new record is set: both `createdAt` and `isNewUser` depend on whether
  // the user was there already.
  const known = cloud.state.users.get(uid);
  const now = cloud.now();
  // Name, picture and verification are taken afresh from the account at each sign-in; only
  // `createdAt` is carried over.
  const user: CloudUser = {
    ...account,
    uid,
    googleId,
    createdAt: known?.createdAt ?? now,
    lastSignInAt: now,
  };
  cloud.state.users.set(uid, user);
  cloud.state.save();
  return { user, isNewUser: !known };
}

/** Firebase Authentication: sign-in with a Google credential, user lookup and token renewal. */
export function identityRoutes(cloud: CloudContext): Router {
  const router = Router();

  const requireApiKey: RequestHandler = (request, _response, next) => {
    if (request.query['key'] === cloud.apiKey) return next();
    throw new CloudError(
      400,
      'INVALID_ARGUMENT',
      'API key not valid. Please pass a valid API key.',
    );
  };

  // Used by sign-in and renewal alike. The refresh token lasts 365 days, the ID token
  // `idTokenSeconds`, and `expiresIn` is that same number as a string.
  const issueTokens = async (user: CloudUser) => ({
    idToken: await cloud.signer.sign(idTokenClaims(cloud, user)),
    refreshToken: await cloud.signer.sign({
      iss: cloud.issuer,
      aud: refreshAudience,
      sub: user.uid,
      exp: Math.floor(cloud.now() / 1000) + 365 * 24 * 3600,
    }),
    expiresIn: String(cloud.idTokenSeconds),
  });

  // Finds the user of a token issued for the given audience. `invalid` is the error code that the
  // calling route reports for a token that fails for any reason but expiry.
  async function findUser(token: string, audience: string, invalid: string): Promise<CloudUser> {
    const claims = await cloud.signer
      .verify(token, { issuer: cloud.issuer, audience })
      .catch((error: unknown) => {
        // Expiry is recognized by the class of jose's error, so the signer must let that error
        // through unwrapped.
        const isExpired = error instanceof errors.JWTExpired;
        throw new CloudError(400, 'INVALID_ARGUMENT', isExpired ? 'TOKEN_EXPIRED' : invalid);
      });
    const user = cloud.state.users.get(claims.sub);
    // A valid token can outlast its user, for example when the state no longer holds the record.
    if (!user) throw new CloudError(400, 'INVALID_ARGUMENT', 'USER_NOT_FOUND');
    return user;
  }

  const identity = '/identitytoolkit.googleapis.com/v1';

  // The escaped backslash reaches Express as `\:`, which makes the colon literal. Unescaped, it
  // would start a route parameter.
  router.post(`${identity}/accounts\\:signInWithIdp`, requireApiKey, async (request, response) => {
    // `postBody` is itself form-encoded text inside the JSON body, so it is parsed a second time.
    const credential = new URLSearchParams(parseBody(signInSchema, request.body).postBody);
    if (credential.get('providerId') !== 'google.com') {
      throw new CloudError(
        400,
        'INVALID_ARGUMENT',
        'OPERATION_NOT_ALLOWED : Only Google signs in.',
      );
    }
    const idToken = credential.get('id_token') ?? '';
    const account = await readGoogleIdToken(cloud, idToken);
    // Runs only after the Google token has been verified, so a rejected sign-in neither creates
    // nor changes a user.
    const { user, isNewUser } = recordSignIn(cloud, account);
    response.json({
      ...(await issueTokens(user)),
      localId: user.uid,
      providerId: 'google.com',
      federatedId: `https://accounts.google.com/${user.googleId}`,
      email: user.email,
      emailVerified: user.emailVerified,
      displayName: user.name,
      photoUrl: user.picture ?? undefined,
      rawUserInfo: JSON.stringify({ id: user.googleId, email: user.email, name: user.name }),
      oauthIdToken: idToken,
      oauthAccessToken: credential.get('access_token') ?? undefined,
      isNewUser,
    });
  });

  router.post(`${identity}/accounts\\:lookup`, requireApiKey, async (request, response) => {
    const { idToken } = parseBody(lookupSchema, request.body);
    const user = await findUser(idToken, cloud.projectId, 'INVALID_ID_TOKEN');
    // These properties appear twice in the answer, for the user and for the Google provider. A
    // null picture becomes undefined, which JSON leaves out.
    const profile = {
      email: user.email,
      displayName: user.name,
      photoUrl: user.picture ?? undefined,
    };
    // Both times go out as milliseconds in strings, unlike the seconds in the tokens.
    response.json({
      users: [
        {
          ...profile,
          localId: user.uid,
          emailVerified: user.emailVerified,
          providerUserInfo: [{ ...profile, providerId: 'google.com', rawId: user.googleId }],
          createdAt: String(user.createdAt),
          lastLoginAt: String(user.lastSignInAt),
        },
      ],
    });
  });

  router.post(
    '/securetoken.googleapis.com/v1/token',
    requireApiKey,
    urlencoded(),
    async (request, response) => {
      // The body is form-encoded here, which is why this route has its own `urlencoded` parser and
      // uses names with underscores.
      const { refresh_token: token } = parseBody(refreshSchema, request.body);
      const user = await findUser(token, refreshAudience, 'INVALID_REFRESH_TOKEN');
      // Renewal doesn't record a sign-in, so `auth_time` in the new ID token still gives the time
      // of the last real one.
      const { idToken, refreshToken, expiresIn } = await issueTokens(user);
      // The ID token also serves as the access token, so both properties carry the same text.
      response.json({
        id_token: idToken,
        access_token: idToken,
        refresh_token: refreshToken,
        expires_in: expiresIn,
        token_type: 'Bearer',
        user_id: user.uid,
        project_id: cloud.projectId,
      });
    },
  );

  return router;
}
