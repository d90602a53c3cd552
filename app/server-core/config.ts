/** The server core's settings. */
import * as z from 'zod';
import { isPackagedRun } from '../auth';
import { DEVELOPMENT_PAGE_PORT } from './cross-origin';
import { fillUnsetVariables, findProjectEnvFile, readEnvFile } from '../platform/env-file';
import { readEnvPort } from '../platform/environment';
import type { LocalCloud } from '../shared/local-cloud';

/** Loads `app/.env` into variables that are still unset. */
export function applyProjectVariables(): void {
  fillUnsetVariables(process.env, readEnvFile(findProjectEnvFile()));
}

const text = z.string();

/** The part of the local cloud's settings that the page receives. */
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
  /** Ports whose pages may call the API. Some routes need no token, so each port is a risk. */
  pagePorts: number[];
  /** A local replacement for Firebase, set by the demo and by tests. */
  localCloud: LocalCloud | null;
}

/** Read once at startup. Throws if the port is invalid. */
export function readServerConfig(): ServerConfig {
  // A typo stops the start, not the first order.
  readEnvPort('IB_PORT');
  const port = readEnvPort('PORT') ?? 5020;
  // A packaged app has no development page, and signs in only at its own Firebase project.
  if (isPackagedRun()) return { port, pagePorts: [port], localCloud: null };
  const localCloud = process.env['NIMBREL_LOCAL_CLOUD'];
  return {
    port,
    pagePorts: [port, DEVELOPMENT_PAGE_PORT],
    localCloud: localCloud ? localCloudSchema.parse(JSON.parse(localCloud)) : null,
  };
}
