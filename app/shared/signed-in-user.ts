/** The reply of GET `/api/auth/me`. */
export interface SignedInUserReply {
  success: true;
  user: {
    uid: string | null;
    email: string | null;
    displayName: string | null;
    photoURL: string | null;
    /** How the user signed in, such as `google.com`. */
    provider: string | null;
    emailVerified: boolean;
  };
}
