/** What the server's core reads from the environment. Each area has a `config.ts` of its own. */
import { z } from 'zod';
import { isPackagedRun } from './auth';
import { DEVELOPMENT_PAGE_PORT } from './http';
import { fillUnsetVariables, findProjectEnvFile, readEnvFile } from './platform/env-file';
import type { LocalCloud } from './shared/local-cloud';
import { isPort } from './shared/value-readers';

/** Gives what neither the environment nor the user's settings hold, settings or not. */
export function applyProjectVariables(): void {
  fillUnsetVariables(process.env, readEnvFile(findProjectEnvFile()));
}

/** Null when it isn't set. Fails for a text that can't be one. */
export function readPort(name: string): number | null {
  const text = process.env[name];
  if (!text) return null;
  const port = Number(text);
  if (isPort(port)) return port;
  throw new Error(`${name} must be an integer port between 1 and 65535.`);
}

const text = z.string();

/** Whatever else is told of the cloud stays out of the page. */
const localCloudSchema = z.object({
  url: text,
  firebaseOptions: z.object({ apiKey: text, authDomain: text, projectId: text, appId: text }),
  googleClientId: text,
  googleCredentialUrl: text,
  firstWatchlist: z.array(text).optional(),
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
  readPort('IB_PORT');
  const port = readPort('PORT') ?? 5020;
  // A packaged app has no page but its own, and signs in nowhere but at its own project.
  if (isPackagedRun()) return { port, pagePorts: [port], localCloud: null };
  const localCloud = process.env['NIMBREL_LOCAL_CLOUD'];
  return {
    port,
    pagePorts: [port, DEVELOPMENT_PAGE_PORT],
    localCloud: localCloud ? localCloudSchema.parse(JSON.parse(localCloud)) : null,
  };
}
