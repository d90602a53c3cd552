/*
 * Downloads an update while the app is in use and tells the page about it in two ways. Events are
 * pushed as things happen, and the getters return the same state to a page that asks later. Both
 * read the `pending` and `progress` variables, which last as long as the object returned by
 * `createOptionalUpdate`.
 */
import { createLogger } from '../../platform/logger';
import type { PendingUpdate, UpdateDownloadProgress } from '../../shared/desktop-bridge';
import { errorMessage } from '../../shared/errors';
import type { DesktopUpdater, UpdateProgress } from '../hosts/host';
import type { ReportError } from '../main-telemetry';
import type { MainWindow } from '../main-window';

const logger = createLogger('Updater');

/** An update that downloads in the background. The user decides when to install it. */
export function createOptionalUpdate(window: Pick<MainWindow, 'push'>, report: ReportError) {
  // Null until a download has succeeded. A later failure leaves it as it was.
  let pending: PendingUpdate | null = null;
  // Null except during a download.
  let progress: UpdateDownloadProgress | null = null;

  function announce(): void {
    if (pending) window.push('updater:update-ready', pending);
  }

  return {
    getPending: (): PendingUpdate | null => pending,
    getProgress: (): UpdateDownloadProgress | null => progress,

    /** Notifies the page of a ready update, which may have been ready before the page listened. */
    announce,

    /** Never rejects: on failure, the installed version keeps running. */
    async download(
      updater: DesktopUpdater,
      { version, message }: { version: string; message: string },
    ): Promise<void> {
      // Stores the step before pushing it, so a page that asks gets the same numbers. Fields the
      // updater leaves out become 0.
      const showProgress = (step: UpdateProgress): void => {
        const { percent = 0, transferred = 0, total = 0, bytesPerSecond = 0 } = step;
        progress = { percent, transferred, total, bytesPerSecond, version };
        window.push('updater:download-progress', progress);
      };
      logger.info(`Downloading optional update ${version} in the background.`);
      // Shows a download at 0 before the updater reports its first step.
      showProgress({});
      try {
        const downloaded = await updater.download((step) => {
          const { percent } = step;
          if (percent !== undefined) {
            logger.info(`Optional download progress ${percent.toFixed(1)}%.`);
          }
          showProgress(step);
        });
        logger.info('Optional update downloaded.', downloaded.version);
        // Must be set before `announce`, which pushes nothing while it is null. An empty message
        // becomes null.
        pending = { version: downloaded.version, message: message || null };
        logger.info(`Optional update ${version} ready; surfacing top-bar update button.`);
        announce();
      } catch (error) {
        logger.error('Optional update download failed:', error);
        report('optional_update_download_failed', error);
        window.push('updater:download-error', { message: errorMessage(error, String(error)) });
      } finally {
        // Runs after success and failure alike, so `getProgress` doesn't go on reporting a
        // download that has ended.
        progress = null;
      }
    },
  };
}

export type OptionalUpdate = ReturnType<typeof createOptionalUpdate>;
