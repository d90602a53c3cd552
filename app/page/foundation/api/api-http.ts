import { trackApiRequest } from '../telemetry';
import { apiOrigin } from './api-origin';
import { createHttpClient } from './http-client';
import { readApiToken } from './token';

/** Calls the local server, with the signed-in user's token if there is one. */
export const apiHttp = createHttpClient({
  origin: apiOrigin,
  readToken: readApiToken,
  onSettled: trackApiRequest,
});

/** For routes that need no sign-in: the call never waits for a token. */
export const apiHttpNoAuth = createHttpClient({ origin: apiOrigin, onSettled: trackApiRequest });

/** A plain `fetch` to the server with the user's token, for streamed responses. */
export async function authenticatedFetch(path: string, init: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers);
  const token = await readApiToken();
  if (token) headers.set('Authorization', `Bearer ${token}`);
  return fetch(`${apiOrigin}${path}`, { ...init, headers });
}
