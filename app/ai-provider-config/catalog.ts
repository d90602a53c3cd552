import path from 'node:path';
import { replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';
import type {
  AiProviderCatalogEntry,
  AiProviderConfigPayload,
  AiProviderId,
  AiProviderSelection,
} from '../shared/ai-providers';
import { AppError, errorMessage, InvalidInputError } from '../shared/errors';
import { discoverClaude, guessClaude } from './claude';
import { discoverCodex, guessCodex } from './codex';
import { readCatalogLimits } from './config';
import { fitSelection } from './selection';
import { emptyConfig, LAYOUT_VERSION, readStoredConfig, type StoredConfig } from './stored-config';
import { readCommand } from './tool-command';
import { checkVersion } from './tool-versions';

const logger = createLogger('AIProviderConfig');

/** Its tool leaves no choice, so there is nothing to ask it. */
const describeGemini = (): AiProviderCatalogEntry => ({
  id: 'gemini',
  label: 'Gemini CLI',
  available: true,
  source: 'not-discovered',
  refreshedAt: new Date().toISOString(),
  defaultModel: '',
  defaultReasoningEffort: '',
  reasoningLevels: [],
  models: [],
});

export interface AiProviderCatalogOptions {
  /** Holds the file with the catalog and the choices. */
  folder?: string;
  now?: () => number;
}

export type AiProviderCatalog = ReturnType<typeof createAiProviderCatalog>;

/** What the agent tools offer, and what the user has chosen of it. */
export function createAiProviderCatalog({
  folder = resolveRuntimeDataPath('data'),
  now = Date.now,
}: AiProviderCatalogOptions = {}) {
  const fileName = 'ai_provider_config.json';
  const file = path.join(folder, fileName);
  /** What may have come with the app serves until there is a file of the user's own. */
  const files = [file, path.join(APP_FILES_ROOT, 'data', fileName)];
  let warming: Promise<AiProviderConfigPayload> | null = null;

  function read(): StoredConfig {
    try {
      return readStoredConfig(files);
    } catch (error) {
      logger.warn('Could not read config:', errorMessage(error, file));
      return emptyConfig;
    }
  }

  function write(config: StoredConfig): AiProviderConfigPayload {
    const { version, ...rest } = config;
    const stamped = { version, updatedAt: new Date(now()).toISOString(), ...rest };
    replaceFileSync(file, `${JSON.stringify(stamped, null, 2)}\n`);
    return toPayload(config);
  }

  function toPayload({ catalog, selections }: StoredConfig): AiProviderConfigPayload {
    const { codex, claude } = catalog?.providers ?? { codex: guessCodex(), claude: guessClaude() };
    const gemini = describeGemini();
    return {
      success: true,
      configFile: file,
      catalogUpdatedAt: catalog?.updatedAt ?? null,
      providers: { codex, claude, gemini },
      selections: {
        codex: fitSelection(codex, selections.codex),
        claude: fitSelection(claude, selections.claude),
        gemini: fitSelection(gemini),
      },
    };
  }

  function isFresh({ version, catalog }: StoredConfig): boolean {
    const age = now() - Date.parse(catalog?.updatedAt ?? '');
    return version === LAYOUT_VERSION && age < readCatalogLimits().lifetimeMs;
  }

  /** Asks the tools again when their answers are old, or when `force` says so. */
  async function refreshAiProviderCatalogCache({
    force = false,
  } = {}): Promise<AiProviderConfigPayload> {
    const known = read();
    if (!force && isFresh(known)) return toPayload(known);
    const [codex, claude, codexCli, claudeCli] = await Promise.all([
      discoverCodex(),
      discoverClaude(),
      checkVersion('codex'),
      checkVersion('claude'),
    ]);
    const providers = {
      codex: { ...codex, cli: codexCli },
      claude: { ...claude, cli: claudeCli },
      gemini: describeGemini(),
    };
    const catalog = { updatedAt: new Date(now()).toISOString(), providers };
    // Read only now: the user may have chosen something while the tools were asked.
    const { selections } = readStoredConfig(files);
    return write({ version: LAYOUT_VERSION, catalog, selections });
  }

  return {
    refreshAiProviderCatalogCache,

    /** What is known without asking a tool. */
    buildAiProviderConfigPayload: () => toPayload(read()),

    /** Refreshes at leisure, once at a time, and never fails. */
    warmAiProviderCatalogCache(): Promise<AiProviderConfigPayload> {
      warming ??= refreshAiProviderCatalogCache()
        .catch((error: unknown) => {
          logger.warn('Warm cache failed:', errorMessage(error, 'unknown reason'));
          return toPayload(read());
        })
        .finally(() => (warming = null));
      return warming;
    },

    /** Keeps the user's choice, fitted to what the tool offers. */
    saveSelection(
      provider: string,
      wanted: Partial<AiProviderSelection> = {},
    ): AiProviderConfigPayload {
      const id = provider.trim();
      if (!isProvider(id)) throw new InvalidInputError('Unsupported AI provider.');
      const stored = readStoredConfig(files);
      const selection = fitSelection(toPayload(stored).providers[id], wanted);
      return write({ ...stored, selections: { ...stored.selections, [id]: selection } });
    },

    /** The model and effort of a run: those that it asks for, else the user's choice. */
    resolveProviderRuntimeConfig(
      provider: AiProviderId,
      wanted?: Partial<AiProviderSelection> | null,
    ): AiProviderSelection {
      const { providers, selections } = toPayload(read());
      return wanted ? fitSelection(providers[provider], wanted) : selections[provider];
    },

    /** Lets a tool bring itself up to date. */
    async updateTool(provider: string): Promise<AiProviderConfigPayload> {
      if (provider !== 'codex' && provider !== 'claude') {
        const message = 'CLI updates are supported for Codex and Claude Code only.';
        throw new InvalidInputError(message);
      }
      try {
        await readCommand(provider, ['update'], readCatalogLimits().updateMs);
      } catch (error) {
        const reason = errorMessage(error, 'unknown reason');
        throw new AppError(`${provider} CLI update failed: ${reason}`, { cause: error });
      }
      return refreshAiProviderCatalogCache({ force: true });
    },
  };
}

function isProvider(id: string): id is AiProviderId {
  return id === 'codex' || id === 'claude' || id === 'gemini';
}
