import type { GoogleAccount } from './accounts';
import type { Signer } from './signer';
import type { CloudState } from './state';

/** What the services of this cloud share. */
export interface CloudContext {
  projectId: string;
  /** Issuer of the project's ID tokens. */
  issuer: string;
  apiKey: string;
  googleClientId: string;
  googleClientSecret: string;
  /** Those whom the sign-in page offers, first the usual one. */
  accounts: [GoogleAccount, ...GoogleAccount[]];
  /** The key file with which the app's server reads documents. */
  serviceAccount: ServiceAccountKey;
  idTokenSeconds: number;
  signer: Signer;
  state: CloudState;
  now: () => number;
}

/** Google's form of a service account's key file. */
export interface ServiceAccountKey {
  type: 'service_account';
  project_id: string;
  private_key_id: string;
  private_key: string;
  client_email: string;
  client_id: string;
}
