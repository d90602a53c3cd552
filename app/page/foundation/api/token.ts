type TokenProvider = () => Promise<string | null>;

let provider: TokenProvider | null = null;

/** Registers the source of the ID token that API calls send. */
export function setApiTokenProvider(newProvider: TokenProvider): void {
  provider = newProvider;
}

/** Call it for each request, so that an expired token is refreshed. Null when signed out. */
export async function readApiToken(): Promise<string | null> {
  return (await provider?.()) || null;
}
