/*
 * Finds, opens and quits IB Gateway on macOS. Both directions start from the same search through
 * the application folders, which `orderInstallations` turns into an ordered list of existing apps.
 * Opening tries these paths and then their names until one works; stopping asks each name to quit
 * and then signals the remaining processes.
 */
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { orderInstallations } from './installations';
import type { GatewaySystem } from './system';

const logger = createLogger('IB Gateway');

const APP_NAME = 'IB Gateway';
const OPEN_TIMEOUT_MS = 10_000;
const STOP_TIMEOUT_MS = 4_000;

const isApp = (name: string): boolean =>
  /^IB Gateway.*\.app$/i.test(name) && !/uninstall/i.test(name);

/** Apps are in the application folders, or in a subfolder of the same name. */
async function findApps(system: GatewaySystem): Promise<string[]> {
  // POSIX joins give the same paths on whichever platform the code runs, as in tests with a fake
  // system.
  const roots = ['/Applications', path.posix.join(system.homeFolder, 'Applications')];
  const found: string[] = [];
  for (const root of roots) {
    const folders = await system.listFolders(root);
    const inside = folders
      .filter((name) => /^IB Gateway/i.test(name))
      .map((name) => path.posix.join(root, name));
    // The root itself is searched too, for apps that lie directly in it.
    for (const folder of [root, ...inside]) {
      const apps = (await system.listFolders(folder)).filter(isApp);
      found.push(...apps.map((name) => path.posix.join(folder, name)));
    }
  }
  const usual = roots.map((root) => path.posix.join(root, `${APP_NAME}.app`));
  return orderInstallations(system, found, usual);
}

function nameApps(apps: string[]): string[] {
  // `/Applications/IB Gateway 10.30.app` gives `IB Gateway 10.30`. The plain name comes last, so
  // there is something to try even when no app was found.
  return [...new Set([...apps.map((app) => path.posix.basename(app, '.app')), APP_NAME])];
}

export async function openOnMac(system: GatewaySystem): Promise<string> {
  const apps = await findApps(system);
  for (const app of apps) {
    try {
      await system.openPath(app);
      return app;
    } catch (error) {
      logger.warn('Failed to open app path:', app, errorMessage(error, String(error)));
    }
  }
  // macOS may know an app in another folder.
  for (const name of nameApps(apps)) {
    try {
      await system.run('open', ['-a', name], OPEN_TIMEOUT_MS);
      return name;
    } catch (error) {
      logger.warn('Failed to open app by name:', name, errorMessage(error, String(error)));
    }
  }
  throw new Error(
    'IB Gateway was not found. Install IB Gateway, or set IB_GATEWAY_APP_PATH to its app/executable path.',
  );
}

/** Fails if IB Gateway isn't running, which doesn't matter. */
export async function stopOnMac(system: GatewaySystem): Promise<void> {
  // Swallows failures and timeouts, so one unsuccessful attempt doesn't keep the next from
  // running.
  const stop = (command: string, args: string[]): Promise<void> =>
    system.run(command, args, STOP_TIMEOUT_MS).catch(() => {});
  for (const name of nameApps(await findApps(system))) {
    // The name becomes part of a script, so it is quoted and escaped.
    await stop('osascript', ['-e', `tell application ${JSON.stringify(name)} to quit`]);
  }
  // `-f` matches the whole command line, which also finds a process whose own name differs.
  for (const text of [APP_NAME, 'ibgateway']) await stop('pkill', ['-TERM', '-f', text]);
}
