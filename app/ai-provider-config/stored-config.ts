/** The file with the discovered models and the user's selections. */
import * as z from 'zod';
import { readTextFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { AI_PROVIDER_IDS, type AiProviderCatalogEntry } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';

/** Catalogs stored with an older version are discovered again. */
export const CONFIG_VERSION = 4;

const logger = createLogger('AIProviderConfig');

const text = z.string();
const levels = z.array(z.object({ value: text, label: text, description: text.optional() }));
const entry = z.object({
  id: z.enum(AI_PROVIDER_IDS),
  label: text,
  available: z.boolean(),
  source: text,
  refreshedAt: text.nullable(),
  defaultModel: text,
  defaultReasoningEffort: text,
  reasoningLevels: levels,
  models: z.array(
    z.object({
      id: text,
      label: text,
      description: text.optional(),
      defaultReasoningEffort: text,
      reasoningLevels: levels,
    }),
  ),
  error: text.optional(),
  cli: z
    .object({ version: text, latestVersion: text, updateAvailable: z.boolean(), checkedAt: text })
    .optional(),
}) satisfies z.ZodType<AiProviderCatalogEntry>;
const selection = z.object({ model: text, reasoningEffort: text }).optional().catch(undefined);

/** Invalid members count as missing, so that the valid ones are kept. */
const configSchema = z.object({
  version: z.number().catch(0),
  catalog: z
    .object({
      updatedAt: text,
      providers: z.object({ codex: entry, claude: entry, gemini: entry }),
    })
    .optional()
    .catch(undefined),
  selections: z.object({ codex: selection, claude: selection, gemini: selection }).catch({}),
});

export type StoredConfig = z.infer<typeof configSchema>;

export const emptyConfig: StoredConfig = { version: CONFIG_VERSION, selections: {} };

/**
 * Reads the first file that exists. A damaged file counts as empty. Throws if a file can't be read,
 * since it may be intact and must not be overwritten.
 */
export function readStoredConfig(files: readonly string[]): StoredConfig {
  for (const file of files) {
    const content = readTextFileSync(file);
    if (content === null) continue;
    try {
      return configSchema.parse(JSON.parse(content));
    } catch (error) {
      logger.warn('Could not read config:', errorMessage(error, file));
      break;
    }
  }
  return emptyConfig;
}
