/** The verified account behind a request. */
export interface AuthIdentity {
  uid: string;
  email: string | null;
  emailVerified: boolean;
  name: string | null;
  picture: string | null;
  /** How the user signed in, such as `google.com`. */
  provider: string | null;
  /** All that the token says. */
  claims: Record<string, unknown>;
}

declare module 'express-serve-static-core' {
  interface Request {
    /** Set behind the token check; the calls that are exempt from it have none. */
    auth?: AuthIdentity;
  }
}

/** Who may use the app during the beta. */
export interface BetaAllowlist {
  isEnforced(): boolean;
  /** Answers at once, from the lists as they stand. */
  isEmailAllowed(address: string | null): boolean;
  describe(): BetaAllowlistStatus;
}

export interface BetaAllowlistStatus {
  enforced: boolean;
  envEntries: number;
  fileEntries: number;
  remoteUrl: string | null;
  /** Null until the remote list has been fetched once. */
  remoteEntries: number | null;
}
