import type { AppUpdater, UpdateDownloadedEvent } from 'electron-updater';
import type { DesktopUpdater } from './host';

export function createElectronUpdater(updater: AppUpdater): DesktopUpdater {
  return {
    configure({ feedUrl, channel, configFile, log }) {
      updater.logger = log;
      if (configFile) updater.updateConfigPath = configFile;
      updater.setFeedURL({ provider: 'generic', url: feedUrl, channel });
      updater.channel = channel;
      updater.allowPrerelease = true;
      // Setting a channel would enable downgrades.
      updater.allowDowngrade = false;
      updater.autoDownload = false;
      updater.autoInstallOnAppQuit = true;
    },

    async check() {
      const result = await updater.checkForUpdates();
      if (!result) throw new Error('This build of the app looks for no updates.');
      return { isAvailable: result.isUpdateAvailable, version: result.updateInfo.version };
    },

    async download(onProgress) {
      let onDownloaded!: (event: UpdateDownloadedEvent) => void;
      const downloaded = new Promise<UpdateDownloadedEvent>((resolve) => (onDownloaded = resolve));
      updater.on('download-progress', onProgress);
      updater.once('update-downloaded', onDownloaded);
      try {
        const { version } = await Promise.race([
          downloaded,
          updater.downloadUpdate().then(() => downloaded),
        ]);
        return { version };
      } finally {
        updater.off('download-progress', onProgress);
        updater.off('update-downloaded', onDownloaded);
      }
    },

    quitAndInstall: () =>
      new Promise<never>((_resolve, reject) => {
        // electron-updater reports failures only through this event.
        updater.once('error', reject);
        updater.quitAndInstall(false, true);
      }),
  };
}
