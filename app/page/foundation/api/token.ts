type TokenProvider = () => Promise<string | null>;

let provider: TokenProvider | null = null;

/** The sign-in lends the user's ID token to whoever calls the server. */
export function setApiTokenProvider(newProvider: TokenProvider): void {
  provider = newProvider;
}

/** Asked anew for each call: an expired token has been renewed by then. Null without a user. */
export async function readApiToken(): Promise<string | null> {
  return (await provider?.()) || null;
}
