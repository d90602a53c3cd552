/** What the server's core reads from the environment. Each area has a `config.ts` of its own. */
import * as z from 'zod';
import { isPackagedRun } from '../auth';
import { DEVELOPMENT_PAGE_PORT } from './cross-origin';
import { fillUnsetVariables, findProjectEnvFile, readEnvFile } from '../platform/env-file';
import { readEnvPort } from '../platform/environment';
import type { LocalCloud } from '../shared/local-cloud';

/** Loads `app/.env` into the variables that are still unset. */
export function applyProjectVariables(): void {
  fillUnsetVariables(process.env, readEnvFile(findProjectEnvFile()));
}

const text = z.string();

/** Whatever else is told of the cloud stays out of the page. */
const localCloudSchema = z.object({
  url: text,
  firebaseOptions: z.object({ apiKey: text, authDomain: text, projectId: text, appId: text }),
  googleClientId: text,
  googleCredentialUrl: text,
  file: text.optional(),
  userName: text.optional(),
  firstWatchlist: z.array(text).optional(),
  skipsOnboarding: z.boolean().optional(),
}) satisfies z.ZodType<LocalCloud>;

export interface ServerConfig {
  port: number;
  /** Pages from these ports may call. Some routes need no token, so each further one is a risk. */
  pagePorts: number[];
  /** For runs without a Firebase project, by whoever starts them. */
  localCloud: LocalCloud | null;
}

/** Read when the server is built. Fails when it would be built on a port that can't be one. */
export function readServerConfig(): ServerConfig {
  readEnvPort('IB_PORT');
  const port = readEnvPort('PORT') ?? 5020;
  // A packaged app has no page but its own, and signs in nowhere but at its own project.
  if (isPackagedRun()) return { port, pagePorts: [port], localCloud: null };
  const localCloud = process.env['NIMBREL_LOCAL_CLOUD'];
  return {
    port,
    pagePorts: [port, DEVELOPMENT_PAGE_PORT],
    localCloud: localCloud ? localCloudSchema.parse(JSON.parse(localCloud)) : null,
  };
}
