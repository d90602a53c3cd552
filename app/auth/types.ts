/** The verified user of a request. */
export interface AuthIdentity {
  uid: string;
  email: string | null;
  emailVerified: boolean;
  name: string | null;
  picture: string | null;
  /** The sign-in provider, such as `google.com`. */
  provider: string | null;
  /** All claims of the token. */
  claims: Record<string, unknown>;
}

declare module 'express-serve-static-core' {
  interface Request {
    /** Set by the token check. Undefined on routes that are exempt from it. */
    auth?: AuthIdentity;
  }
}

/** The users who may use the app during the beta. */
export interface BetaAllowlist {
  isEnforced(): boolean;
  /** Synchronous: uses the current lists, and may start a background refresh. */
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
