const MAX_KEYWORD_WEIGHT = 5;

export function normalizeSearchText(text: string): string {
  return text.toLowerCase().replace(/[_-]+/g, ' ');
}

/**
 * Sums the weights of the keywords found in the text, also inside longer words. A keyword weighs as
 * many words as it has; a trailing space counts as one more.
 */
export function scoreKeywords(text: string, keywords: readonly string[]): number {
  const searched = normalizeSearchText(text);
  return keywords
    .map(normalizeSearchText)
    .filter((keyword) => searched.includes(keyword))
    .reduce((sum, keyword) => sum + Math.min(keyword.split(/\s+/).length, MAX_KEYWORD_WEIGHT), 0);
}
