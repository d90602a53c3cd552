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
  /** A free one by default. */
  port?: number;
  /** Where users, documents and the signing key outlive the process. In memory by default. */
  folder?: string;
  /** Those whom the sign-in page offers; the first one signs in where nobody is asked. */
  accounts?: [GoogleAccount, ...GoogleAccount[]];
  /** How long an ID token is valid; the page's library renews it 30 s before its end. */
  idTokenSeconds?: number;
  now?: () => number;
}

/** All that the app must know to use this cloud in place of Google's. */
export interface CloudAddresses {
  url: string;
  projectId: string;
  /** The page's options; its library is pointed at `url` as at an emulator. */
  firebaseOptions: { apiKey: string; authDomain: string; projectId: string; appId: string };
  /** The desktop sign-in's client and the two addresses that it calls. */
  googleClientId: string;
  googleClientSecret: string;
  googleAuthorizationUrl: string;
  googleTokenUrl: string;
  /** A POST answers the Google credential `{ idToken, accessToken }` of the first account. */
  googleCredentialUrl: string;
  /** The keys with which the server checks ID tokens. */
  tokenKeysUrl: string;
  /** Where users and documents are kept, if they outlive the process. */
  file?: string;
}

const projectId = 'nimbrel-local';

/** Plays Google sign-in, Firebase Authentication and the document service on this machine. */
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

    /** An ID token of the first account, as the page would send it; `claims` replace its own. */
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
