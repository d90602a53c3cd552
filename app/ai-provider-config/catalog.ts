import path from 'node:path';
import { replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';
import {
  findAiProvider,
  type AiProviderCatalogEntry,
  type AiProviderConfigPayload,
  type AiProviderId,
  type AiProviderSelection,
} from '../shared/ai-providers';
import { AppError, errorMessage, InvalidInputError } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { discoverClaude, getFallbackClaude } from './claude';
import { discoverCodex, getFallbackCodex } from './codex';
import { readCatalogLimits } from './config';
import { fitSelection } from './selection';
import { emptyConfig, CONFIG_VERSION, readStoredConfig, type StoredConfig } from './stored-config';
import { readCommand } from './tool-command';
import { checkVersion } from './tool-versions';

const logger = createLogger('AIProviderConfig');

/** Gemini's tool offers no choice of models, so there is nothing to discover. */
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
  /** Contains the file with the catalog and the selections. */
  folder?: string;
  now?: () => number;
}

export type AiProviderCatalog = ReturnType<typeof createAiProviderCatalog>;

/** The models that the agent tools offer, and the user's selection for each tool. */
export function createAiProviderCatalog({
  folder = resolveRuntimeDataPath('data'),
  now = Date.now,
}: AiProviderCatalogOptions = {}) {
  const fileName = 'ai_provider_config.json';
  const file = path.join(folder, fileName);
  /** The file shipped with the app is used until the user has one. */
  const files = [file, path.join(APP_FILES_ROOT, 'data', fileName)];
  let warmup: Promise<AiProviderConfigPayload> | null = null;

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
    const { codex, claude } = catalog?.providers ?? {
      codex: getFallbackCodex(),
      claude: getFallbackClaude(),
    };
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
    const updatedAt = Date.parse(catalog?.updatedAt ?? '');
    return version === CONFIG_VERSION && isRecent(updatedAt, readCatalogLimits().lifetimeMs, now());
  }

  /** Runs the tools again if the catalog has expired or `force` is set. */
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
    // Read after the discovery, since the user may have changed a selection meanwhile.
    const { selections } = readStoredConfig(files);
    return write({ version: CONFIG_VERSION, catalog, selections });
  }

  return {
    refreshAiProviderCatalogCache,

    /** Returns the stored catalog without running a tool. */
    buildAiProviderConfigPayload: () => toPayload(read()),

    /** Refreshes in the background, one refresh at a time. Never rejects. */
    warmAiProviderCatalogCache(): Promise<AiProviderConfigPayload> {
      warmup ??= refreshAiProviderCatalogCache()
        .catch((error: unknown) => {
          logger.warn('Warm cache failed:', errorMessage(error, 'unknown reason'));
          return toPayload(read());
        })
        .finally(() => (warmup = null));
      return warmup;
    },

    /** Saves the user's selection, adjusted to the available models and efforts. */
    saveSelection(
      provider: string,
      requested: Partial<AiProviderSelection> = {},
    ): AiProviderConfigPayload {
      const id = findAiProvider(provider.trim());
      if (!id) throw new InvalidInputError('Unsupported AI provider.');
      const stored = readStoredConfig(files);
      const selection = fitSelection(toPayload(stored).providers[id], requested);
      return write({ ...stored, selections: { ...stored.selections, [id]: selection } });
    },

    /** The model and effort for a run: the requested ones, else the user's selection. */
    resolveProviderRuntimeConfig(
      provider: AiProviderId,
      requested?: Partial<AiProviderSelection> | null,
    ): AiProviderSelection {
      const { providers, selections } = toPayload(read());
      return requested ? fitSelection(providers[provider], requested) : selections[provider];
    },

    /** Runs the tool's own update command, then refreshes the catalog. */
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
