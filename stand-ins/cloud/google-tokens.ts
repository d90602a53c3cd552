/*
 * Turns an account into signed Google tokens and an ID token back into an account. Both directions
 * share the issuer, the client ID as audience and the cloud's signer, so a change to the claims on
 * one side must be matched on the other.
 */
import * as z from 'zod';
import type { GoogleSignInCredential } from '../../app/shared/desktop-bridge';
import { googleIdOf, type GoogleAccount } from './accounts';
import type { CloudContext } from './context';
import { CloudError } from './errors';

const issuer = 'https://accounts.google.com';
export const accessTokenSeconds = 3600;

/**
 * `picture` defaults to null because the claim is left out of the token for an account without
 * one.
 */
const claimsSchema = z.object({
  email: z.string(),
  email_verified: z.boolean(),
  name: z.string(),
  picture: z.string().nullable().default(null),
});

/** Google's tokens for a signed-in account. */
export async function issueGoogleCredential(
  cloud: CloudContext,
  account: GoogleAccount,
): Promise<GoogleSignInCredential & { accessToken: string }> {
  // Token times are whole seconds while the clock runs in milliseconds: 5,999 ms gives an `iat` of
  // 5 and an `exp` of 3605.
  const seconds = Math.floor(cloud.now() / 1000);
  const claims = {
    iss: issuer,
    sub: googleIdOf(account.email),
    iat: seconds,
    exp: seconds + accessTokenSeconds,
  };
  const idToken = await cloud.signer.sign({
    ...claims,
    aud: cloud.googleClientId,
    azp: cloud.googleClientId,
    email: account.email,
    email_verified: account.emailVerified,
    name: account.name,
    ...(account.picture ? { picture: account.picture } : {}),
  });
  // The different audience keeps this token from being accepted as an ID token by
  // `readGoogleIdToken`.
  const accessToken = await cloud.signer.sign({ ...claims, aud: 'google-access' });
  return { idToken, accessToken };
}

export async function readGoogleIdToken(
  cloud: CloudContext,
  idToken: string,
): Promise<GoogleAccount> {
  try {
    const expected = { issuer, audience: cloud.googleClientId };
    const claims = claimsSchema.parse(await cloud.signer.verify(idToken, expected));
    const { email_verified: emailVerified, ...account } = claims;
    return { ...account, emailVerified };
  } catch (error) {
    // A failed verification and missing claims both end in the same 400 error; only the reason in
    // its message differs.
    const reason = error instanceof Error ? error.message : String(error);
    throw new CloudError(400, 'INVALID_ARGUMENT', `INVALID_IDP_RESPONSE : ${reason}`);
  }
}
