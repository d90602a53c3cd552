/*
 * Turns a user's message into a prompt section about the product. The message is matched to an
 * intent, whose profile names documents and features, and features that score well for the message
 * join them. The selection then decides which parts of the capability map and the knowledge index
 * are summarized. Each summary is clipped to its own limit, and the joined text to a total.
 */
import { PRODUCT_BRAIN_DIR, readProductBrainLimits } from './config';
import { readProductBrain, scoreFeatureForMessage, summarizeFeaturesForPrompt } from './features';
import { INTENT_PROFILES, UNKNOWN_PROFILE } from './intent-profiles';
import { inferProductBrainIntent } from './intents';
import { summarizeKnowledgeIndex } from './knowledge-index';

const MAX_SCORED_FEATURES = 3;
const MAX_FEATURES = 5;
const CLIP_RESERVE = 24;

const CORE_GUIDANCE = `PRODUCT BRAIN ROUTER:
- This is an intent-scoped index and capability map, not the full knowledge base. Document bodies are not included.
- Use the selected capability map for product and workflow questions.
- When routing users, use the exact visible navigation labels first: Watch List, AI Research, Market Intelligence, Trading Monitor, Chart, Settings.
- Never send users to old or hidden names such as "Opportunity Center" or "Command Center"; map those to Market Intelligence and Trading Monitor.
- "Stock Scanner" is the detailed scan and refine table inside Market Intelligence. Mention it only when the user needs scanner rows, filters or scan controls.
- For detail beyond the capability map, read the specific file under knowledge/ that the index below names (entries marked "selected" are the most relevant). That folder is in the project working directory. Never load the whole knowledge base.
- Prefer one best next step over listing every workspace.
- Require explicit confirmation before live trading, strategy deployment, broker changes, order actions or applying Simulation portfolio changes.`;

function clip(text: string, limit: number): string {
  const trimmed = text.trim();
  if (limit <= 0 || trimmed.length <= limit) return trimmed;
  // A limit of 1600 keeps the first 1576 characters. `Math.max` matters for limits below the
  // reserve: a negative end would make `slice` count from the end of the text.
  const kept = trimmed.slice(0, Math.max(0, limit - CLIP_RESERVE)).trimEnd();
  return `${kept}\n[truncated for prompt size]`;
}

function selectProductBrainEntries(message: string, directory: string) {
  const intent = inferProductBrainIntent(message);
  const profile = intent === 'unknown' ? UNKNOWN_PROFILE : INTENT_PROFILES[intent];
  const capabilities = readProductBrain(directory);
  // Without a readable `features.json` nothing is scored, and the profile's features remain. The
  // sort is stable, so equal scores keep the file's order.
  const scoredIds = (capabilities?.features ?? [])
    .map((feature) => ({ id: feature.id, score: scoreFeatureForMessage(feature, message) }))
    .filter(({ id, score }) => id && score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_SCORED_FEATURES)
    .map(({ id }) => id);
  // The profile's features come first, so the cap drops the weakest scored ones. Three from the
  // profile and three scored, one of them in both, make exactly five.
  return {
    intent,
    intentLabel: profile.label,
    selectedDocs: profile.docs,
    selectedFeatureIds: [...new Set([...profile.featureIds, ...scoredIds])].slice(0, MAX_FEATURES),
    capabilities,
  };
}

/** Returns the prompt section on the product that fits a message, with what was selected for it. */
export function buildProductBrainContext({
  message,
  directory = PRODUCT_BRAIN_DIR,
}: {
  message: string;
  /**
   * Applies to `features.json` only: the knowledge index is summarized without it.
   */
  directory?: string;
}) {
  // The capabilities serve the prompt alone and are kept out of the returned selection.
  const { capabilities, ...selection } = selectProductBrainEntries(message, directory);
  const { intent, intentLabel, selectedDocs, selectedFeatureIds } = selection;
  const limits = readProductBrainLimits();
  // The order matters, because clipping to the total cuts from the end: the guidance goes last.
  // Missing capabilities leave a null here, which is filtered out before joining.
  const parts = [
    CORE_GUIDANCE,
    `Inferred product intent: ${intentLabel} (${intent})`,
    capabilities &&
      clip(summarizeFeaturesForPrompt(capabilities, selectedFeatureIds), limits.capabilityMap),
    clip(summarizeKnowledgeIndex(selectedDocs), limits.knowledgeIndex),
  ];
  return { context: clip(parts.filter(Boolean).join('\n\n'), limits.total), ...selection };
}
