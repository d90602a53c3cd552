import type { GoogleSignInCredential } from '../shared/desktop-bridge';
import type { LocalCloud } from '../shared/local-cloud';

const LIMIT_MS = 10_000;

/** Signs in at the cloud on this computer, which asks nobody and needs no browser for it. */
export async function signInLocally({
  googleCredentialUrl,
}: LocalCloud): Promise<GoogleSignInCredential> {
  const reply = await fetch(googleCredentialUrl, {
    method: 'POST',
    signal: AbortSignal.timeout(LIMIT_MS),
  });
  if (!reply.ok) throw new Error(`The local sign-in answered with status ${reply.status}.`);
  return (await reply.json()) as GoogleSignInCredential;
}
