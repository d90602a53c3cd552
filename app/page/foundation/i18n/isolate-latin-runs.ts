const mark = String.raw`[A-Za-z0-9_&@#%$+.,/:'’\s-]`;

/**
 * Matches a run of Latin words and numbers, including a leading sign, point or dollar and
 * balanced brackets. Other punctuation at its edges is excluded, so that it follows the sentence's
 * direction.
 */
const latinRun = new RegExp(
  String.raw`(?:(?<![^\s(])[-+.])?\$?[A-Za-z0-9](?:(?:${mark}|\(${mark}*\))*(?:[A-Za-z0-9%]|\(${mark}*\)))?`,
  'g',
);

/** Keeps each Latin run of a right-to-left text readable: "IB Gateway", "-$12.50", "AAPL (Paper)". */
export function isolateLatinRuns(text: string): string {
  return text.replace(latinRun, '\u2066$&\u2069');
}
