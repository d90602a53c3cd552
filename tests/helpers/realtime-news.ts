import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createAppSettings } from '../../app/app-settings/store';
import { registerRealtimeNewsRoutes } from '../../app/realtime_news';
import { serveRoutes } from './area-routes';
import { dataRoot } from './own-data-root';

export const newsFolder = path.join(dataRoot, 'realtime_news');

export function writeNewsFile(name: string, content: string): void {
  const file = path.join(newsFolder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** The news routes with an empty data folder. Stopped when the test ends. */
export async function startNewsRoutes(env: Record<string, string> = {}, workerTimeoutMs?: number) {
  for (const [name, value] of Object.entries({ X_FOLLOW_USERS: '', ...env })) {
    vi.stubEnv(name, value);
  }
  const settings = createAppSettings({
    settingsFile: path.join(newsFolder, 'settings.env'),
    projectEnvFile: path.join(newsFolder, 'project.env'),
    secretStore: { get: () => null, set: () => undefined, delete: () => undefined },
  });
  const routes = await serveRoutes('/api/realtime-news-feed', (application) =>
    registerRealtimeNewsRoutes(application, { settings, workerTimeoutMs }),
  );
  onTestFinished(async () => {
    await routes.stop();
    vi.unstubAllEnvs();
    rmSync(newsFolder, { recursive: true, force: true, maxRetries: 5 });
  });
  return { ...routes, settings };
}
