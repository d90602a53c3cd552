import { createHash } from 'node:crypto';

/** A person with a Google account. */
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

/** A user of the Firebase project: someone who has signed in at least once. Times in ms. */
export interface CloudUser extends GoogleAccount {
  uid: string;
  googleId: string;
  createdAt: number;
  lastSignInAt: number;
}

// Both ids follow from the address, so that a user stays the same over restarts without a file.

export function googleIdOf(email: string): string {
  const digest = createHash('sha256').update(email).digest('hex');
  return BigInt(`0x${digest}`).toString().slice(0, 21);
}

export function userIdOf(googleId: string): string {
  const digest = createHash('sha256').update(googleId).digest('base64');
  return digest.replaceAll(/[^A-Za-z0-9]/g, '').slice(0, 28);
}
