import { createLogger } from '../platform/logger';
import type { AiCliStatus } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import { readCommand } from './tool-command';

const VERSION_TIMEOUT_MS = 10_000;
const LATEST_TIMEOUT_MS = 6_000;

const logger = createLogger('AIProviderConfig');

const packages = { codex: '@openai/codex', claude: '@anthropic-ai/claude-code' };

/** Returns the installed version of a tool, and whether an update is available. */
export async function checkVersion(tool: keyof typeof packages): Promise<AiCliStatus> {
  const version = await readCommand(tool, ['--version'], VERSION_TIMEOUT_MS).then(
    findVersion,
    (error: unknown) => {
      logger.warn(`Could not read ${tool} CLI version:`, errorMessage(error, 'unknown reason'));
      return '';
    },
  );
  // npm respects the user's registry settings. Without npm, the latest version stays unknown.
  const latestVersion = version
    ? await readCommand('npm', ['view', packages[tool], 'version'], LATEST_TIMEOUT_MS).then(
        findVersion,
        () => '',
      )
    : '';
  return {
    version,
    latestVersion,
    updateAvailable: isNewer(latestVersion, version),
    checkedAt: new Date().toISOString(),
  };
}

function findVersion(text: string): string {
  return /\d+\.\d+\.\d+/.exec(text)?.[0] ?? '';
}

/** Returns false if either version is unknown. */
function isNewer(version: string, than: string): boolean {
  if (!version || !than) return false;
  return version.localeCompare(than, 'en', { numeric: true }) > 0;
}
