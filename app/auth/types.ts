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
