const mark = String.raw`[A-Za-z0-9_&@#%$+.,/:'’\s-]`;

/**
 * Latin words and figures with what belongs to them: a sign or dollar before a figure, brackets
 * that open and close among them. Other punctuation at their edge is the sentence's own and stays
 * outside, where it follows the sentence's direction.
 */
const latinRun = new RegExp(
  String.raw`(?:(?<![^\s(])[-+])?\$?[A-Za-z0-9](?:(?:${mark}|\(${mark}*\))*(?:[A-Za-z0-9%]|\(${mark}*\)))?`,
  'g',
);

/** Keeps each Latin run of a right-to-left text readable: "IB Gateway", "-$12.50", "AAPL (Paper)". */
export function isolateLatinRuns(text: string): string {
  return text.replace(latinRun, '\u2066$&\u2069');
}
