import { createHash } from 'node:crypto';

/** A Google account. */
export interface GoogleAccount {
  email: string;
  emailVerified: boolean;
  name: string;
  picture: string | null;
}

export const demoAccount: GoogleAccount = {
  email: 'dana@nimbrel.example',
  emailVerified: true,
  name: 'Dana Demo',
  picture: null,
};

/** A user of the Firebase project, created at the first sign-in. Times in ms. */
export interface CloudUser extends GoogleAccount {
  uid: string;
  googleId: string;
  createdAt: number;
  lastSignInAt: number;
}

// Both ids are derived from the address, so they survive restarts without being stored.

export function googleIdOf(email: string): string {
  const digest = createHash('sha256').update(email).digest('hex');
  return BigInt(`0x${digest}`).toString().slice(0, 21);
}

export function userIdOf(googleId: string): string {
  const digest = createHash('sha256').update(googleId).digest('base64');
  return digest.replaceAll(/[^A-Za-z0-9]/g, '').slice(0, 28);
}
