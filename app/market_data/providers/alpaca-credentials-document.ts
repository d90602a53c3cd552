/** Reads a Firestore document, which holds the app's keys for Alpaca's market data. */
import path from 'node:path';
import * as z from 'zod';
import { readFirebaseConfig } from '../../auth';
import { readTextFile } from '../../platform/files';
import { APP_FILES_ROOT } from '../../python-runtime';
import type { AlpacaDataConfig } from './config';

const SERVICE = 'https://firestore.googleapis.com';
const TIMEOUT_MS = 15_000;

/**
 * Strings and booleans, nested one level deep. Other values of the document become empty strings.
 */
export type PlainDocument = Record<string, string | boolean | Record<string, string | boolean>>;

const serviceAccountSchema = z.object({
  client_email: z.string(),
  private_key: z.string(),
  project_id: z.string().optional(),
});

const plainSchema = z.union([
  z.object({ stringValue: z.string() }).transform(({ stringValue }) => stringValue),
  z.object({ booleanValue: z.boolean() }).transform(({ booleanValue }) => booleanValue),
  z.unknown().transform(() => ''),
]);
const mapSchema = z
  .object({ mapValue: z.object({ fields: z.record(z.string(), plainSchema).default({}) }) })
  .transform(({ mapValue }) => mapValue.fields);
const documentSchema = z.object({
  fields: z.record(z.string(), z.union([mapSchema, plainSchema])).default({}),
});

function readServiceAccount(text: string) {
  try {
    return serviceAccountSchema.parse(JSON.parse(text));
  } catch {
    // The parser's error would quote part of the key.
    throw new Error('The Firebase service account is not a key file in JSON.');
  }
}

/** Returns the request headers, and the project id if the credentials name one. */
async function authorize(config: AlpacaDataConfig) {
  // Loaded on demand: most installations have their keys in the environment or none at all.
  const { GoogleAuth, JWT } = await import('google-auth-library');
  const { serviceAccountJson, serviceAccountFile } = config;
  const key =
    serviceAccountJson || (serviceAccountFile && (await readTextFile(serviceAccountFile)));
  if (key === null) throw new Error(`The service account file ${serviceAccountFile} is missing.`);
  if (key) {
    const account = readServiceAccount(key);
    // Signs its own token, without a request.
    const client = new JWT({ email: account.client_email, key: account.private_key });
    return {
      headers: await client.getRequestHeaders(`${SERVICE}/`),
      projectId: account.project_id,
    };
  }
  const auth = new GoogleAuth({
    scopes: 'https://www.googleapis.com/auth/datastore',
    clientOptions: { transporterOptions: { timeout: TIMEOUT_MS } },
  });
  return { headers: await auth.getRequestHeaders(SERVICE), projectId: await auth.getProjectId() };
}

/** Returns null if the document doesn't exist. */
export async function readAlpacaDocument(
  config: AlpacaDataConfig,
  service = SERVICE,
): Promise<PlainDocument | null> {
  const firebase = readFirebaseConfig(
    [
      config.firebaseConfigFile,
      path.join(APP_FILES_ROOT, 'firebase-config.json'),
      path.resolve('firebase-config.json'),
    ].filter(Boolean),
  );
  const { headers, projectId } = await authorize(config);
  const project = config.projectId || firebase.projectId || firebase.project_id || projectId;
  const response = await fetch(
    `${service}/v1/projects/${project}/databases/(default)/documents/${config.documentPath}`,
    { headers, signal: AbortSignal.timeout(TIMEOUT_MS) },
  );
  if (response.status === 404) return null;
  if (!response.ok) {
    throw new Error(`The document service refused to answer (HTTP ${response.status}).`);
  }
  return documentSchema.parse(await response.json()).fields;
}
