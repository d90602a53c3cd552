/*
 * Trades an authorization code for Google tokens with one form-encoded POST, and reads the JSON
 * answer leniently, so that a failure is reported in Google's own words where there are any.
 */
import * as z from 'zod';
import type { GoogleSignInCredential } from '../../shared/desktop-bridge';

export interface CodeExchange {
  tokenUrl: string;
  clientId: string;
  clientSecret: string;
  code: string;
  codeVerifier: string;
  redirectUri: string;
  signal: AbortSignal;
}

/**
 * A field of another type becomes undefined instead of failing the parse, so a numeric `error`
 * still leaves a usable `error_description`.
 */
const text = z.string().optional().catch(undefined);

const answerSchema = z
  .object({ id_token: text, access_token: text, error: text, error_description: text })
  .catch({});

/** Exchanges the authorization code for the user's tokens. */
export async function exchangeGoogleCode(exchange: CodeExchange): Promise<GoogleSignInCredential> {
  const { tokenUrl, clientId, clientSecret, code, codeVerifier, redirectUri, signal } = exchange;
  const reply = await fetch(tokenUrl, {
    method: 'POST',
    body: new URLSearchParams({
      client_id: clientId,
      code,
      code_verifier: codeVerifier,
      grant_type: 'authorization_code',
      redirect_uri: redirectUri,
      client_secret: clientSecret,
    }),
    signal,
  });
  // A body that isn't JSON counts as an empty object, so an HTML error page with status 502 gives
  // the general message below, not a syntax error.
  const answer = answerSchema.parse(await reply.json().catch(() => ({})));
  if (!reply.ok) {
    throw new Error(answer.error_description || answer.error || 'Google token exchange failed.');
  }
  if (!answer.id_token) {
    throw new Error('Google did not return an ID token for Firebase sign-in.');
  }
  return { idToken: answer.id_token, accessToken: answer.access_token ?? null };
}
