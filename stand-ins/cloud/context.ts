import type { GoogleAccount } from './accounts';
import type { Signer } from './signer';
import type { CloudState } from './state';

/** State shared by this cloud's services. */
export interface CloudContext {
  projectId: string;
  /** Issuer of the project's ID tokens. */
  issuer: string;
  apiKey: string;
  googleClientId: string;
  googleClientSecret: string;
  /** Accounts on the sign-in page; the first one is the default. */
  accounts: [GoogleAccount, ...GoogleAccount[]];
  /** The service account key with which the app's server reads documents. */
  serviceAccount: ServiceAccountKey;
  idTokenSeconds: number;
  signer: Signer;
  state: CloudState;
  now: () => number;
}

/** Format of Google's service account keys. */
export interface ServiceAccountKey {
  type: 'service_account';
  project_id: string;
  private_key_id: string;
  private_key: string;
  client_email: string;
  client_id: string;
}
