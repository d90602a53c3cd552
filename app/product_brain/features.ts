/** The capability map: what `features.json` says that the product can do. */
import path from 'node:path';
import { readTextFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { readTextList } from '../shared/agent-texts';
import { errorMessage } from '../shared/errors';
import { isRecord, readText } from '../shared/value-readers';
import { normalizeSearchText, scoreKeywords } from './keywords';

const logger = createLogger('ProductBrain');

/**
 * Equals four single words found, as each of those adds 1.
 */
const WHOLE_FIELD_SCORE = 4;
/**
 * Leaves out short words such as "the" and "for", which occur in messages on any subject.
 */
const MIN_WORD_LENGTH = 4;
const DEFAULT_FEATURE_COUNT = 4;

/**
 * Derived from the reader, so a field added there is part of the type at once.
 */
type Feature = ReturnType<typeof readFeature>;

interface Capabilities {
  features: Feature[];
  safetyRules: string[];
}

function readFeature(entry: Record<string, unknown>) {
  return {
    id: readText(entry['id']),
    name: readText(entry['name']),
    description: readText(entry['description']),
    route: readText(entry['route']),
    userIntents: readTextList(entry['user_intents'], Infinity),
    actions: readTextList(entry['actions'], Infinity),
    safety: readText(entry['safety']),
  };
}

/** Returns null when the file is missing or broken: the copilot works without it. */
export function readProductBrain(directory: string): Capabilities | null {
  const file = path.join(directory, 'features.json');
  try {
    // A missing or empty file is parsed as `null` and ends in the check below, without a warning.
    // Only a failed read or broken JSON reaches the `catch`.
    const data: unknown = JSON.parse(readTextFileSync(file) || 'null');
    if (!isRecord(data) || !Array.isArray(data['features'])) return null;
    return {
      features: data['features'].filter(isRecord).map(readFeature),
      safetyRules: readTextList(data['global_safety_rules'], Infinity),
    };
  } catch (error) {
    const what = error instanceof SyntaxError ? 'Failed to parse JSON:' : 'Failed to read file:';
    logger.warn(what, file, errorMessage(error, 'unknown reason'));
    return null;
  }
}

export function scoreFeatureForMessage(feature: Feature, message: string): number {
  const searched = normalizeSearchText(message);
  // Empty fields must be dropped: any message includes the empty string, so each would add the
  // score of a whole field.
  return [feature.id, feature.name, feature.description, ...feature.userIntents, ...feature.actions]
    .filter(Boolean)
    .map(normalizeSearchText)
    .reduce((sum, field) => {
      // For a feature named "Watch List", the message "open my watch list" adds 4 for the name,
      // while "watch this stock" adds 1 for the word "watch". An id such as `watch_list` is
      // normalized to the same words and scores again.
      if (searched.includes(field)) return sum + WHOLE_FIELD_SCORE;
      const words = field.split(/\s+/).filter((word) => word.length >= MIN_WORD_LENGTH);
      return sum + scoreKeywords(searched, words);
    }, 0);
}

function describeFeature(feature: Feature): string[] {
  const details = Object.entries({
    Route: feature.route,
    'User intents': feature.userIntents.join(', '),
    Actions: feature.actions.join(', '),
    Safety: feature.safety,
  });
  // An entry without a name is listed by its id, and details without text get no line.
  return [
    `- ${feature.name || feature.id}: ${feature.description}`,
    ...details.filter(([, text]) => text).map(([label, text]) => `  ${label}: ${text}`),
  ];
}

/** Lists the selected features in the file's order, or the first few when none is selected. */
export function summarizeFeaturesForPrompt(
  { features, safetyRules }: Capabilities,
  selectedFeatureIds: readonly string[],
): string {
  // The default applies only to an empty selection. Selected ids that the file doesn't contain are
  // skipped, and nothing replaces them.
  const shown = selectedFeatureIds.length
    ? features.filter(({ id }) => selectedFeatureIds.includes(id))
    : features.slice(0, DEFAULT_FEATURE_COUNT);
  const lines = ['Selected capability map:', ...shown.flatMap(describeFeature)];
  // These rules hold for the whole product, so they are listed whichever features are selected.
  if (safetyRules.length) {
    lines.push('', 'Global safety rules:', ...safetyRules.map((rule) => `- ${rule}`));
  }
  return lines.join('\n');
}
