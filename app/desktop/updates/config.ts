import path from 'node:path';
import { readEnvTimeoutMs } from '../../platform/environment';
import { readTextFileSync } from '../../platform/files';
import { APP_ROOT } from '../../python-runtime';

export interface UpdateSettings {
  isSwitchedOff: boolean;
  channel: string;
  /** Address of the release files. Empty if the build has none. */
  feedUrl: string;
  policyUrl: string;
  policyTimeoutMs: number;
  /** Timeout of the whole check, including the download of a required update. */
  timeoutMs: number;
  /** The updater's download folder. */
  cacheFolderName: string;
  /**
   * The publisher lines of the package's own update file, which name the required signer. Windows
   * only.
   */
  publisherLines: string;
}

const platforms: Partial<Record<NodeJS.Platform, { folder: string; variable: string }>> = {
  win32: { folder: '/win', variable: 'NIMBREL_WIN_UPDATE_BASE_URL' },
  darwin: { folder: '/mac', variable: 'NIMBREL_MAC_UPDATE_BASE_URL' },
};

/** Written into the packaged app's manifest by `npm run package`. */
function readFeedOfBuild(): string {
  const manifest = readTextFileSync(path.join(APP_ROOT, 'package.json')) ?? '{}';
  return (JSON.parse(manifest) as { updateFeedUrl?: string }).updateFeedUrl ?? '';
}

/** Written beside the app's archive by the packager. */
const packagedUpdateFile = path.join(path.dirname(APP_ROOT), 'app-update.yml');

export function readUpdateSettings(
  platform: NodeJS.Platform = process.platform,
  feedOfBuild: string = readFeedOfBuild(),
  updateFile: string = packagedUpdateFile,
): UpdateSettings {
  const { env } = process;
  const { folder = '', variable = '' } = platforms[platform] ?? {};
  const feedUrl = (
    env['NIMBREL_UPDATE_BASE_URL'] ||
    env[variable] ||
    (feedOfBuild && feedOfBuild + folder)
  ).replace(/\/+$/, '');
  return {
    isSwitchedOff: env['NIMBREL_DISABLE_AUTO_UPDATE'] === 'true',
    channel: env['NIMBREL_UPDATE_CHANNEL'] || 'beta',
    feedUrl,
    policyUrl: env['NIMBREL_UPDATE_POLICY_URL'] || `${feedUrl}/release-policy.json`,
    policyTimeoutMs: readEnvTimeoutMs(process.env['NIMBREL_UPDATE_POLICY_TIMEOUT_MS'], 5_000),
    timeoutMs: readEnvTimeoutMs(process.env['NIMBREL_UPDATE_TIMEOUT_MS'], 120_000),
    cacheFolderName: env['NIMBREL_UPDATER_CACHE_DIR_NAME'] || 'nimbrel-updater',
    publisherLines:
      /^publisherName:.*\n(?:[ -].*\n)*/m.exec(readTextFileSync(updateFile) ?? '')?.[0] ?? '',
  };
}
