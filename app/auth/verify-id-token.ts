import { createRemoteJWKSet, jwtVerify, type JWTPayload, type JWTVerifyGetKey } from 'jose';
import { readTokenIssuer } from './config';
import type { AuthIdentity } from './types';

/** By URL, for the life of the process: the key sets cache the fetched keys. */
const keySets = new Map<string, JWTVerifyGetKey>();

function openKeySet(url: string): JWTVerifyGetKey {
  let keySet = keySets.get(url);
  if (!keySet) {
    keySet = createRemoteJWKSet(new URL(url), {
      // Fetch again at once for an unknown key id, which may have just been published.
      cooldownDuration: 0,
      // Cached for hours, so that the app keeps working with a local broker while offline.
      cacheMaxAge: 6 * 3600_000,
    });
    keySets.set(url, keySet);
  }
  return keySet;
}

/**
 * Returns the identity in a valid ID token of the project. Rejects with the reason for any other.
 */
export async function verifyFirebaseIdToken(
  token: string,
  projectId: string,
): Promise<AuthIdentity> {
  const audience = projectId.trim();
  if (!audience) throw new Error('FIREBASE_PROJECT_ID is required to verify Firebase ID tokens.');
  const { issuer, keysUrl } = readTokenIssuer(audience);
  const { payload } = await jwtVerify(token, openKeySet(keysUrl), {
    algorithms: ['RS256'],
    issuer,
    audience,
    requiredClaims: ['exp'],
  });
  return toIdentity(payload);
}

function toIdentity(claims: JWTPayload): AuthIdentity {
  const uid = textOrNull(claims.sub);
  if (!uid) throw new Error('Firebase ID token is missing a user subject.');
  const firebase = claims['firebase'];
  return {
    uid,
    email: textOrNull(claims['email']),
    emailVerified: claims['email_verified'] === true,
    name: textOrNull(claims['name']),
    picture: textOrNull(claims['picture']),
    provider:
      typeof firebase === 'object' && firebase !== null && 'sign_in_provider' in firebase
        ? textOrNull(firebase.sign_in_provider)
        : null,
    claims,
  };
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
