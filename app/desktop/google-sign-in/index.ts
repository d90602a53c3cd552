/**
 * Signs the user in with Google in their own browser, which returns an authorization code to a
 * server on the loopback address. The app never sees a password and stores no token here.
 */
import { createServer, type Server } from 'node:http';
import { replaceFileSync } from '../../platform/files';
import { closeNow, listenOnLoopback, PortTakenError } from '../../platform/listening';
import { createLogger } from '../../platform/logger';
import type { GoogleSignInCredential } from '../../shared/desktop-bridge';
import { isPort, readRecord } from '../../shared/value-readers';
import type { GoogleSignInSettings } from './config';
import { CALLBACK_PATH, createSignInAttempt } from './sign-in-attempt';

export { readGoogleSignInSettings } from './config';

const logger = createLogger('Auth');

const CLIENT_ID_ENDING = '.apps.googleusercontent.com';
const LOCAL_ANSWER_TIMEOUT_MS = 10_000;

interface SignInOptions {
  settings: GoogleSignInSettings;
  /** Opens an address in the user's browser. */
  openExternal: (address: string) => Promise<unknown>;
}

/**
 * Each call of the returned function is one attempt: it checks the input, starts a callback
 * server, opens the address and waits for a credential, an error or the timeout, whichever comes
 * first. The settings and the flag are shared by its calls.
 */
export function createGoogleSignIn({ settings, openExternal }: SignInOptions) {
  const { clientSecret, callbackPort, timeoutMs, addressFile } = settings;
  let isUnderWay = false;

  async function openAddress(address: string): Promise<void> {
    if (addressFile) {
      replaceFileSync(addressFile, address);
      logger.info('Wrote Google sign-in URL for local verification.');
    }
    if (settings.isLocal) return visit(address);
    await openExternal(address);
    logger.info('Opened Google sign-in in the system browser.');
  }

  /** Rejects with a message for the user. Only one sign-in runs at a time. */
  return async (options: unknown): Promise<GoogleSignInCredential> => {
    const { clientId } = readRecord(options);
    if (typeof clientId !== 'string' || !clientId) {
      throw new Error('Google OAuth client ID is missing.');
    }
    if (!clientId.endsWith(CLIENT_ID_ENDING)) {
      throw new Error('Google OAuth client ID does not look valid.');
    }
    if (!clientSecret) throw new Error('Google OAuth client secret is missing.');
    if (isUnderWay) throw new Error('A Google sign-in is already in progress.');
    if (callbackPort !== null && !isPort(callbackPort)) {
      throw new Error('Google OAuth callback port is invalid.');
    }

    // Nothing is awaited between the check of this flag and here, so two calls can't both pass.
    // The checks above throw with the flag still unset and need no cleanup.
    isUnderWay = true;
    logger.info('Starting external Google sign-in.');
    const server = createServer();
    const end = new AbortController();
    let limit: NodeJS.Timeout | undefined;
    try {
      // Port 0 lets the system choose, so the redirect address is known only once the server
      // listens, and the attempt has to be created after that.
      const redirectUri = await listen(server, callbackPort ?? 0);
      const attempt = createSignInAttempt({ settings, clientId, redirectUri, signal: end.signal });
      return await new Promise((resolve, reject) => {
        limit = setTimeout(() => reject(new Error('Google sign-in timed out.')), timeoutMs);
        server.on('error', reject);
        server.on('request', (request, reply) => {
          attempt.answer(request, reply).then((credential) => {
            // A request that yields no credential, such as one for an icon, leaves the promise
            // pending, and the server keeps waiting.
            if (credential) resolve(credential);
          }, reject);
        });
        logger.info(`Google sign-in callback listening on ${redirectUri}.`);
        // Runs after the handlers are in place, since the redirect can arrive before `openAddress`
        // resolves. A rejection that comes after the promise has settled changes nothing.
        openAddress(attempt.address).catch(reject);
      });
    } finally {
      // Every outcome passes through here. The flag is released last, so that the next attempt
      // can't try to bind the port while this server is still closing.
      clearTimeout(limit);
      end.abort();
      await closeNow(server);
      isUnderWay = false;
    }
  };
}

/** Handles the redirect from the browser. */
async function listen(server: Server, port: number): Promise<string> {
  try {
    return `http://127.0.0.1:${await listenOnLoopback(server, port)}${CALLBACK_PATH}`;
  } catch (error) {
    // Only a taken port gets its own message; other errors pass unchanged.
    if (!(error instanceof PortTakenError)) throw error;
    throw new Error(`Google OAuth callback port ${port} is already in use.`, { cause: error });
  }
}

/** The local cloud needs no user: its redirect leads straight back here. */
async function visit(address: string): Promise<void> {
  // `fetch` follows the redirect, so the callback server answers this very request.
  const reply = await fetch(address, { signal: AbortSignal.timeout(LOCAL_ANSWER_TIMEOUT_MS) });
  // Only the status matters, so the body is dropped unread to free the connection.
  await reply.body?.cancel();
  if (!reply.ok) throw new Error(`The local sign-in answered with status ${reply.status}.`);
}
