/*
 * Registers the handlers through which the page reads the version and update state and asks for a
 * restart or an installation. Reads are answered directly, whereas the two requests that end the
 * app return `true` first and act afterwards, so `true` means accepted, not done. Later failures
 * are logged and reported.
 */
import { createLogger } from '../../platform/logger';
import type { DesktopHost } from '../hosts/host';
import type { ReportError } from '../main-telemetry';
import type { OptionalUpdate } from './optional-update';

const appLogger = createLogger('App');
const logger = createLogger('Updater');

/** Handles the page's requests about the app's version, restart and update. */
export function answerUpdateQuestions(
  host: DesktopHost,
  update: OptionalUpdate,
  report: ReportError,
): void {
  host.handle('app:get-version', () => host.appVersion);
  // Can be passed without its object, as it reads a closure variable and not `this`.
  host.handle('updater:get-pending', update.getPending);
  host.handle('updater:get-download-progress', update.getProgress);

  // Replies to the page before the app quits.
  host.handle('app:restart', () => {
    appLogger.info('Restart requested from settings.');
    // The handler has returned by the time this runs, so errors have to be caught inside the
    // callback.
    setImmediate(() => {
      try {
        host.relaunch();
      } catch (error) {
        appLogger.error('Restart failed:', error);
        report('app_restart_failed', error);
      }
    });
    return true;
  });
  host.handle('updater:restart-and-install', () => {
    logger.info('Restart-and-install requested from top-bar update button.');
    setImmediate(() => {
      host
        .loadUpdater()
        .then((updater) => updater.quitAndInstall())
        .catch((error: unknown) => {
          logger.error('quitAndInstall failed:', error);
          report('updater_quit_and_install_failed', error);
        });
    });
    return true;
  });
}
