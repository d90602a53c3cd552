/*
 * Merges an AI story into a hero field by field, so a partial story still gives a complete hero,
 * and returns the hero itself without a story.
 */
import { clamp } from '../../../../shared/clamp';
import type { MarketStory } from '../../../../shared/market-story';
import { readList, toAmountOrNull } from '../../../../shared/value-readers';
import { segmentsFor } from '../model/hero';
import { textOr } from '../model/rows';
import type { MarketHero } from '../types';

const MAX_LINES = 3;

/**
 * Drops unusable lines before cutting to three, so they don't take up places. The fallback isn't
 * cut.
 */
function linesOr(value: unknown, fallback: string[]): string[] {
  const lines = readList(value).flatMap((line) => textOr(line, '') || []);
  return lines.length > 0 ? lines.slice(0, MAX_LINES) : fallback;
}

/** Overlays the AI story on the rule-based hero, which supplies missing fields. */
export function overlayStory(
  hero: MarketHero,
  story: Partial<MarketStory> | undefined,
): MarketHero {
  if (!story) return hero;
  const storyConfidence = toAmountOrNull(story.confidence);
  // A story's 99.7 rounds to 100 and is clamped to 99. The segments are computed from this merged
  // number, so bar and figure agree.
  const confidence =
    storyConfidence === null ? hero.confidence : clamp(Math.round(storyConfidence), 1, 99);
  const headline = linesOr(story.headline, hero.headline);
  return {
    regime: story.regime || hero.regime,
    themeLabel: story.themeLabel || headline[0] || hero.themeLabel,
    headline,
    narrative: linesOr(story.narrative, hero.narrative),
    confidence,
    confidenceLabel: story.confidenceLabel || hero.confidenceLabel,
    confidenceSegments: segmentsFor(confidence),
  };
}
