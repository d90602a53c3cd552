import { readTextFileSync } from '../platform/files';
import { createLogger, type Logger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { readBetaSettings } from './config';
import { extractEmails, normalizeEmail, parseEmailList } from './email-lists';

const fetchTimeoutMs = 10_000;

export interface BetaAllowlistOptions {
  envEmails?: string;
  /** Only the first readable file is used. */
  filePaths?: readonly string[];
  /** A JSON document, so that access can be granted or revoked without a release. */
  remoteUrl?: string;
  /** Enforces the list even when no source is configured, which lets nobody in. */
  enforcedFlag?: boolean;
  refreshIntervalMs?: number;
  /** Null disables the remote list. */
  fetch?: typeof globalThis.fetch | null;
  logger?: Logger;
  now?: () => number;
}

/** The users who may use the app during the beta. */
export function createBetaAllowlist(options: BetaAllowlistOptions = {}) {
  const settings = readBetaSettings();
  const {
    envEmails = settings.allowedEmails,
    filePaths = [],
    enforcedFlag = settings.isEnforced,
    refreshIntervalMs = 5 * 60_000,
    fetch = globalThis.fetch,
    logger = createLogger('BetaAccess'),
    now = Date.now,
  } = options;
  const remoteUrl = (options.remoteUrl ?? settings.allowlistUrl).trim() || null;

  const envList = new Set(parseEmailList(envEmails));
  const fileList = readFileList(filePaths, logger);
  let remoteList: Set<string> | null = null;
  let lastRefreshAt: number | null = null;
  let isRefreshing = false;

  async function refreshRemote(url: string, fetchDocument: typeof globalThis.fetch): Promise<void> {
    try {
      const response = await fetchDocument(url, {
        headers: { Accept: 'application/json' },
        signal: AbortSignal.timeout(fetchTimeoutMs),
      });
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      remoteList = new Set(extractEmails(await response.json()));
      logger.info(`Remote allowlist refreshed: ${remoteList.size} account(s).`);
    } catch (error) {
      logger.warn('Remote allowlist refresh failed:', errorMessage(error, 'unknown reason'));
    }
  }

  /** Starts a refresh if the last one, successful or not, started longer than the interval ago. */
  function ensureRemoteFresh(): void {
    if (!remoteUrl || !fetch || isRefreshing) return;
    if (lastRefreshAt !== null && isRecent(lastRefreshAt, refreshIntervalMs, now())) return;
    lastRefreshAt = now();
    isRefreshing = true;
    void refreshRemote(remoteUrl, fetch).finally(() => (isRefreshing = false));
  }

  const isEnforced = () =>
    enforcedFlag || envList.size > 0 || fileList !== null || remoteUrl !== null;

  ensureRemoteFresh();
  return {
    isEnforced,
    /** Synchronous: uses the current lists, and may start a background refresh. */
    isEmailAllowed(address: string | null): boolean {
      ensureRemoteFresh();
      const email = normalizeEmail(address);
      return [envList, fileList, remoteList].some((list) => list?.has(email));
    },
    describe: () => ({
      enforced: isEnforced(),
      envEntries: envList.size,
      fileEntries: fileList?.size ?? 0,
      remoteUrl,
      /** Null until the remote list has been fetched once. */
      remoteEntries: remoteList?.size ?? null,
    }),
  };
}

export type BetaAllowlist = ReturnType<typeof createBetaAllowlist>;

/** Returns null when no file could be read. */
function readFileList(files: readonly string[], logger: Logger): Set<string> | null {
  for (const file of files) {
    try {
      const text = readTextFileSync(file);
      if (text === null) continue;
      const list = new Set(extractEmails(JSON.parse(text)));
      logger.info(`Loaded ${list.size} allowlisted account(s) from ${file}`);
      return list;
    } catch (error) {
      logger.warn(`Could not read allowlist file ${file}:`, errorMessage(error, 'unknown reason'));
    }
  }
  return null;
}
