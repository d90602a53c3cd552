import { createServer } from 'node:http';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import { demoAccount, type GoogleAccount } from './accounts';
import { createCloudApp } from './app';
import type { CloudContext, ServiceAccountKey } from './context';
import { assertDocumentPath, createDocumentStore } from './documents/store';
import { fromFields, toFields, type PlainDocument } from './documents/values';
import { idTokenClaims, recordSignIn } from './identity';
import { createSigner } from './signer';
import { openState } from './state';

export { demoAccount, type GoogleAccount } from './accounts';

export interface CloudOptions {
  /** Defaults to a free port. */
  port?: number;
  /** Folder for users, documents and the signing key. Defaults to memory. */
  folder?: string;
  /** Accounts on the sign-in page. The first one is used where no page is shown. */
  accounts?: [GoogleAccount, ...GoogleAccount[]];
  /** Lifetime of ID tokens. The page renews them 30 s before they expire. */
  idTokenSeconds?: number;
  now?: () => number;
}

/** Configuration with which the app uses this cloud instead of Google's. */
export interface CloudAddresses {
  url: string;
  projectId: string;
  /** Firebase options of the page, whose library treats `url` as an emulator. */
  firebaseOptions: { apiKey: string; authDomain: string; projectId: string; appId: string };
  /** OAuth client and endpoints of the desktop sign-in. */
  googleClientId: string;
  googleClientSecret: string;
  googleAuthorizationUrl: string;
  googleTokenUrl: string;
  /** A POST returns the Google credential `{ idToken, accessToken }` of the first account. */
  googleCredentialUrl: string;
  /** Public keys with which the server verifies ID tokens. */
  tokenKeysUrl: string;
  /** Folder of users and documents, if they are stored. */
  file?: string;
}

const projectId = 'nimbrel-local';

/** Google sign-in, Firebase Authentication and Firestore on this machine. */
export async function startCloudStandIn(options: CloudOptions = {}) {
  const { port = 0, folder, idTokenSeconds = 3600, now = Date.now } = options;
  const state = openState(folder);
  const signer = createSigner(state.privateKey, now);
  const serviceAccount: ServiceAccountKey = {
    type: 'service_account',
    project_id: projectId,
    private_key_id: signer.keyId,
    private_key: state.privateKey,
    client_email: `server@${projectId}.iam.gserviceaccount.com`,
    client_id: '100000000000000000001',
  };
  const cloud: CloudContext = {
    projectId,
    issuer: `https://securetoken.google.com/${projectId}`,
    apiKey: 'local-api-key',
    googleClientId: 'nimbrel-local.apps.googleusercontent.com',
    googleClientSecret: 'local-client-secret',
    accounts: options.accounts ?? [demoAccount],
    serviceAccount,
    idTokenSeconds,
    signer,
    state,
    now,
  };
  const documents = createDocumentStore(state, now);

  const server = createServer(createCloudApp(cloud, documents));
  const url = `http://127.0.0.1:${await listenOnLoopback(server, port)}`;

  const addresses: CloudAddresses = {
    url,
    projectId,
    firebaseOptions: {
      apiKey: cloud.apiKey,
      authDomain: `${projectId}.firebaseapp.com`,
      projectId,
      appId: '1:100000000000:web:local',
    },
    googleClientId: cloud.googleClientId,
    googleClientSecret: cloud.googleClientSecret,
    googleAuthorizationUrl: `${url}/o/oauth2/v2/auth`,
    googleTokenUrl: `${url}/token`,
    googleCredentialUrl: `${url}/google-credential`,
    tokenKeysUrl: `${url}/token-keys`,
    ...(state.file && { file: state.file }),
  };

  return {
    ...addresses,
    serviceAccount,

    /** An ID token of the first account. `claims` override its own. */
    issueIdToken(claims: Record<string, unknown> = {}): Promise<string> {
      const { user } = recordSignIn(cloud, cloud.accounts[0]);
      return signer.sign({ ...idTokenClaims(cloud, user), ...claims });
    },

    readDocument(path: string): PlainDocument | null {
      const document = documents.read(path);
      return document ? fromFields(document.fields) : null;
    },

    writeDocument(path: string, document: PlainDocument): void {
      assertDocumentPath(path);
      const update = { name: path, fields: toFields(document) };
      documents.commit([{ update, updateTransforms: [] }], (name) => name);
    },

    stop: (): Promise<void> => closeNow(server),
  };
}

export type CloudStandIn = Awaited<ReturnType<typeof startCloudStandIn>>;
