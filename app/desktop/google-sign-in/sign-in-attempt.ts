import { createHash, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createLogger } from '../../platform/logger';
import type { GoogleSignInCredential } from '../../shared/desktop-bridge';
import { sendCallbackPage } from './callback-page';
import type { GoogleSignInSettings } from './config';
import { exchangeGoogleCode } from './exchange-code';

const logger = createLogger('Auth');

export const CALLBACK_PATH = '/auth/google/callback';

const noCode = 'Google did not return an authorization code.';

export interface SignInAttemptOptions {
  settings: GoogleSignInSettings;
  clientId: string;
  redirectUri: string;
  /** Aborts the exchange when the sign-in is cancelled. */
  signal: AbortSignal;
}

/** One OAuth attempt. Its state and code verifier tie the request to the redirect. */
export function createSignInAttempt(options: SignInAttemptOptions) {
  const { settings, clientId, redirectUri, signal } = options;
  const { authorizationUrl, tokenUrl, clientSecret } = settings;
  const state = randomBytes(24).toString('base64url');
  const codeVerifier = randomBytes(32).toString('base64url');

  const address = new URL(authorizationUrl);
  for (const [name, value] of [
    ['client_id', clientId],
    ['redirect_uri', redirectUri],
    ['response_type', 'code'],
    ['scope', 'openid email profile'],
    ['code_challenge', createHash('sha256').update(codeVerifier).digest('base64url')],
    ['code_challenge_method', 'S256'],
    ['state', state],
    ['prompt', 'select_account'],
    ['access_type', 'online'],
  ] as const) {
    address.searchParams.append(name, value);
  }

  async function exchange(code: string, reply: ServerResponse): Promise<GoogleSignInCredential> {
    const request = { tokenUrl, clientId, clientSecret, code, codeVerifier, redirectUri, signal };
    try {
      const credential = await exchangeGoogleCode(request);
      logger.info('Google code exchange completed.');
      const text = 'You can close this browser tab and return to the Nimbrel app.';
      await sendCallbackPage(reply, { title: 'Signed in to Nimbrel', text });
      logger.info('Resolving external Google sign-in.');
      return credential;
    } catch (error) {
      logger.error('External Google sign-in failed:', error);
      const text = 'Return to Nimbrel and try again.';
      await sendCallbackPage(reply, { title: 'Sign-in failed', text });
      throw error;
    }
  }

  return {
    /** Google's sign-in page. */
    address: address.href,

    /** Handles a request of the browser. Null for unrelated ones, such as the favicon. */
    async answer(
      request: IncomingMessage,
      reply: ServerResponse,
    ): Promise<GoogleSignInCredential | null> {
      const [path, query] = (request.url ?? '').split('?');
      if (path !== CALLBACK_PATH) {
        reply.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Not found');
        return null;
      }
      const given = new URLSearchParams(query);
      logger.info('Received Google loopback callback.');
      if (given.get('state') !== state) {
        const text =
          'Nimbrel rejected this Google response because the security state did not match.';
        await sendCallbackPage(reply, { title: 'Sign-in blocked', text });
        throw new Error('Google sign-in state did not match.');
      }
      const refusal = given.get('error');
      if (refusal !== null) {
        const text = 'You can return to Nimbrel and try again.';
        await sendCallbackPage(reply, { title: 'Sign-in cancelled', text });
        throw new Error(given.get('error_description') || refusal);
      }
      const code = given.get('code');
      if (!code) {
        await sendCallbackPage(reply, { title: 'Sign-in failed', text: noCode });
        throw new Error(noCode);
      }
      return exchange(code, reply);
    },
  };
}
