/*
 * Ranks the known intents by the keywords found in a message and picks one, preferring a specific
 * intent to a generic one.
 */
import { INTENT_PROFILES } from './intent-profiles';
import { scoreKeywords } from './keywords';

type KnownIntent = keyof typeof INTENT_PROFILES;
export type ProductIntent = KnownIntent | 'unknown';

/** Their keywords ("how do i", "help") begin questions on any subject. */
const genericIntents: ProductIntent[] = ['learn_platform', 'get_help'];
/**
 * A specific intent with a score of 2 wins even against a generic one with 3, but with 1 it loses.
 */
const MIN_SCORE_TO_BEAT_GENERIC = 2;

export function inferProductBrainIntent(message: string): ProductIntent {
  const ranked = (Object.keys(INTENT_PROFILES) as KnownIntent[])
    .map((intent) => ({ intent, score: scoreKeywords(message, INTENT_PROFILES[intent].keywords) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score);
  const specific = ranked.find(({ intent }) => !genericIntents.includes(intent));
  if (specific && specific.score >= MIN_SCORE_TO_BEAT_GENERIC) return specific.intent;
  // Reached with a weak specific intent, a generic one, or no match at all.
  return ranked[0]?.intent ?? 'unknown';
}
