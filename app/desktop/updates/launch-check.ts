/*
 * Holds the app's start while it looks for an update and acts on the release policy. The policy is
 * fetched and the updater configured first; then the check races against a time limit. An optional
 * update is handed to the background download and the start goes on, while a required one is
 * downloaded behind the progress window and installed. Failures and timeouts of that race are
 * explained in a dialog, after which the installed version starts. `hasGoneOn` tells work that is
 * still running that the start no longer waits for it.
 */
import path from 'node:path';
import { replaceFileSync } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { DesktopHost } from '../hosts/host';
import type { ReportError } from '../main-telemetry';
import { decideUpdatePolicy } from '../update-policy';
import type { UpdateSettings } from './config';
import type { OptionalUpdate } from './optional-update';
import type { ProgressWindow } from './progress-window';
import { fetchReleasePolicy } from './release-policy';

const logger = createLogger('Updater');

export interface LaunchCheckOptions {
  host: DesktopHost;
  settings: UpdateSettings;
  progressWindow: ProgressWindow;
  optionalUpdate: OptionalUpdate;
  report: ReportError;
}

/**
 * Checks for an update before the app starts. Resolves when the start may continue, and never if a
 * required update is being installed: the app then quits.
 */
export async function checkBeforeLaunch(options: LaunchCheckOptions): Promise<void> {
  const { host, settings, progressWindow, optionalUpdate, report } = options;
  const { channel, feedUrl, timeoutMs } = settings;
  if (!host.isPackaged || settings.isSwitchedOff) return;
  if (!feedUrl) {
    logger.warn('This build was given no update feed.');
    return;
  }
  // Awaited before the timer below is set, so it has only its own limit, `policyTimeoutMs`, and
  // doesn't use up `timeoutMs`.
  const policy = await fetchReleasePolicy(settings);
  const updater = await host.loadUpdater();
  const configFile = writeFeedConfig(host.userDataFolder, settings);
  updater.configure({ feedUrl, channel, configFile, log: logger });
  logger.info(`Checking ${channel} channel before launch from ${feedUrl}.`);

  // Set once the wait below is over. The updater isn't cancelled by a timeout, so `update` looks
  // at this after its long steps, lest it open a window or quit an app that is already in use.
  let hasGoneOn = false;
  let limit: NodeJS.Timeout | undefined;

  async function update(): Promise<void> {
    const { isAvailable, version } = await updater.check();
    if (hasGoneOn) return;
    if (!isAvailable) {
      logger.info('No update available.', version);
      return;
    }
    const decision = decideUpdatePolicy({
      appVersion: host.appVersion,
      updateVersion: version,
      policy,
    });
    const { installMode, reason, message } = decision;
    logger.info(`Update available ${version}; installMode=${installMode}; reason=${reason}.`);
    if (installMode === 'optional') {
      // Not awaited, so the start goes on at once and the time limit doesn't apply to this
      // download. It handles its own failures.
      void optionalUpdate.download(updater, { version, message });
      return;
    }
    // Opened before the download so that progress has a window to go to. A window that can't open
    // doesn't stop the update.
    await progressWindow.open({ version, message });
    await updater.download((progress) => {
      if (hasGoneOn) return;
      const { percent } = progress;
      if (percent !== undefined) logger.info(`Download progress ${percent.toFixed(1)}%.`);
      progressWindow.showProgress(progress);
    });
    // Installed when the user quits.
    if (hasGoneOn) return;
    // From here the time limit must not fire: it would show its warning and let the app start in
    // the middle of the installation.
    clearTimeout(limit);
    logger.info('Update downloaded; installing before app launch.', version);
    progressWindow.showStatus('Installing...');
    await updater.quitAndInstall();
  }

  async function explainFailure(error: unknown): Promise<void> {
    clearTimeout(limit);
    logger.error('Update check failed:', error);
    report('required_update_check_failed', error);
    await warn(host, {
      message: 'Nimbrel could not check for beta updates.',
      detail: `${errorMessage(error, String(error))}\n\nThe app will continue launching with the installed beta build.`,
    });
  }

  // Must not reject, because the start goes on only after this resolves; `warn` therefore catches
  // a failing dialog.
  async function explainTimeout(): Promise<void> {
    logger.warn(`Update check timed out after ${timeoutMs}ms.`);
    await warn(host, {
      message: 'Nimbrel could not finish the beta update check.',
      detail:
        'The app will continue launching, but this beta build may not be the newest available version.',
    });
  }

  // Ends with whichever comes first, the end of `update` or the time limit, in both cases after
  // any warning was dealt with. A later `goOn` has no effect, as a promise settles once.
  await new Promise<void>((goOn) => {
    limit = setTimeout(() => void explainTimeout().then(goOn), timeoutMs);
    void update().catch(explainFailure).then(goOn);
  });
  hasGoneOn = true;
  clearTimeout(limit);
}

/**
 * The updater reads its download folder and the required publisher from this file. Null if it can't
 * be written: the package's own file is used then.
 */
function writeFeedConfig(folder: string, settings: UpdateSettings): string | null {
  const { feedUrl, channel, cacheFolderName, publisherLines } = settings;
  const file = path.join(folder, 'app-update.yml');
  // JSON strings are also valid YAML, so quoting keeps a `#` or `: ` in a value from changing its
  // meaning. The publisher lines are already YAML and are appended as they are.
  const lines = [
    'provider: generic',
    `url: ${JSON.stringify(feedUrl)}`,
    `channel: ${JSON.stringify(channel)}`,
    `updaterCacheDirName: ${JSON.stringify(cacheFolderName)}`,
  ];
  try {
    replaceFileSync(file, lines.map((line) => `${line}\n`).join('') + publisherLines, {
      mode: 0o600,
    });
    logger.info(`Runtime updater config ready at ${file}.`);
    return file;
  } catch (error) {
    logger.warn('Could not prepare runtime updater config:', error);
    return null;
  }
}

/**
 * A dialog that fails is only logged, so it can't keep the app from starting.
 */
async function warn(host: DesktopHost, texts: { message: string; detail: string }): Promise<void> {
  try {
    await host.showWarningBox({
      title: 'Nimbrel beta update check',
      button: 'Continue',
      ...texts,
    });
  } catch (error) {
    logger.warn('Could not show update warning dialog:', error);
  }
}
