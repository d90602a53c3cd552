/*
 * Plays the provider's part in an OAuth code flow with PKCE. The page route offers the accounts
 * until a choice comes back, then redirects to the app's loopback address with a code, which
 * `/token` exchanges for signed tokens. The two routes share the `codes` map, which lives in
 * memory with the router, so pending codes are lost on a restart. Another route hands out the same
 * credential directly, without a code.
 */
import { createHash, randomBytes } from 'node:crypto';
import { Router, urlencoded } from 'express';
import * as z from 'zod';
import type { GoogleAccount } from './accounts';
import type { CloudContext } from './context';
import { CloudError } from './errors';
import { accessTokenSeconds, issueGoogleCredential } from './google-tokens';
import { parseBody } from './parse-body';
import { renderRefusal, renderSignInPage } from './sign-in-page';

const codeLifetimeMs = 10 * 60_000;
const scope = 'openid email profile';

/**
 * What the exchange needs to know about the page request: whom the code is for, and what the app
 * must present again to prove that it started the sign-in.
 */
interface IssuedCode {
  account: GoogleAccount;
  redirectUri: string;
  /**
   * The SHA-256 hash of a verifier that the app reveals only at the exchange.
   */
  codeChallenge: string;
  /**
   * In milliseconds, on the clock of `cloud.now`.
   */
  expiresAt: number;
}

/** Desktop apps are redirected to the loopback address, on any port. */
const loopbackAddress = z.url({ protocol: /^http$/, hostname: /^(127\.0\.0\.1|localhost)$/ });

/**
 * Unknown parameters are dropped rather than rejected, unlike with a strict object. The challenge
 * has 43 characters because a SHA-256 hash of 32 bytes takes that many in base64url without
 * padding.
 */
const authorizationSchema = z.object({
  client_id: z.string(),
  redirect_uri: loopbackAddress,
  response_type: z.literal('code'),
  scope: z.literal(scope),
  code_challenge: z.string().length(43),
  code_challenge_method: z.literal('S256'),
  state: z.string().min(1),
  /** The user's choice on the page: an account's address, or `refuse`. */
  choice: z.string().optional(),
});

const exchangeSchema = z.object({
  client_id: z.string(),
  client_secret: z.string(),
  code: z.string(),
  code_verifier: z.string(),
  grant_type: z.literal('authorization_code'),
  redirect_uri: z.string(),
});

/** Google's side of a desktop sign-in: the page in the browser, then the exchange of the code. */
export function googleSignInRoutes(cloud: CloudContext): Router {
  const router = Router();
  const codes = new Map<string, IssuedCode>();

  router.get('/o/oauth2/v2/auth', (request, response) => {
    const query = authorizationSchema.safeParse(request.query);
    if (!query.success || query.data.client_id !== cloud.googleClientId) {
      const reason = query.error ? z.prettifyError(query.error) : 'The OAuth client was not found.';
      // The answer is a page and not a redirect, since the redirect address may be the very thing
      // that failed validation.
      response.status(400).send(renderRefusal(reason));
      return;
    }
    const { choice, redirect_uri: redirectUri, state, code_challenge: codeChallenge } = query.data;
    const account = cloud.accounts.find(({ email }) => email === choice);
    // The first visit has no choice, so it ends at the page. An address that isn't among the
    // accounts leads there as well.
    if (!account && choice !== 'refuse') {
      response.send(renderSignInPage(request.originalUrl, cloud.accounts));
      return;
    }

    const address = new URL(redirectUri);
    // `state` goes back with a code and with a refusal alike, so the app can match either answer
    // to its request.
    address.searchParams.set('state', state);
    if (account) {
      const code = randomBytes(24).toString('base64url');
      const expiresAt = cloud.now() + codeLifetimeMs;
      codes.set(code, { account, redirectUri, codeChallenge, expiresAt });
      address.searchParams.set('code', code);
      address.searchParams.set('scope', scope);
    } else {
      address.searchParams.set('error', 'access_denied');
    }
    response.redirect(address.href);
  });

  router.post('/token', urlencoded(), async (request, response) => {
    // Errors here have OAuth's own JSON format, so they are sent directly instead of being thrown
    // as `CloudError`.
    const refuse = (status: number, error: string, description: string) =>
      response.status(status).json({ error, error_description: description });

    const form = exchangeSchema.safeParse(request.body);
    if (!form.success) return refuse(400, 'invalid_request', z.prettifyError(form.error));
    const { client_id: id, client_secret: secret, code, code_verifier: verifier } = form.data;
    // The client is checked before the code is looked up, so a wrong ID or secret doesn't use the
    // code up.
    if (id !== cloud.googleClientId) {
      return refuse(401, 'invalid_client', 'The OAuth client was not found.');
    }
    if (secret !== cloud.googleClientSecret) {
      return refuse(401, 'invalid_client', 'The provided client secret is invalid.');
    }
    const issued = codes.get(code);
    // A code works once, even if its exchange fails.
    codes.delete(code);
    // Unknown, used and expired codes get the same answer. A code issued at 0 ms still works at
    // 599,999 ms and is refused at 600,000 ms.
    if (!issued || issued.expiresAt <= cloud.now()) {
      return refuse(400, 'invalid_grant', 'Malformed auth code.');
    }
    // Compared as exact text, so the port and a trailing slash count as well.
    if (issued.redirectUri !== form.data.redirect_uri) {
      return refuse(400, 'redirect_uri_mismatch', 'Bad Request');
    }
    // Hashes the verifier in the same encoding as the challenge: base64url without padding.
    if (createHash('sha256').update(verifier).digest('base64url') !== issued.codeChallenge) {
      return refuse(400, 'invalid_grant', 'Invalid code verifier.');
    }
    const credential = await issueGoogleCredential(cloud, issued.account);
    return response.json({
      access_token: credential.accessToken,
      id_token: credential.idToken,
      expires_in: accessTokenSeconds,
      scope,
      token_type: 'Bearer',
    });
  });

  // The default lets a request without a body through, which then gets the first account.
  const credentialSchema = z.strictObject({ email: z.string().optional() }).default({});

  /**
   * The same credential without a page, for a browser outside the desktop app: Google's own popup
   * needs the internet.
   */
  router.post('/google-credential', async (request, response) => {
    const { email } = parseBody(credentialSchema, request.body);
    // A given address must match an account exactly; it never falls back to the default one.
    const account = email
      ? cloud.accounts.find((known) => known.email === email)
      : cloud.accounts[0];
    if (!account) throw new CloudError(404, 'NOT_FOUND', `No account ${email}.`);
    response.json(await issueGoogleCredential(cloud, account));
  });

  return router;
}
