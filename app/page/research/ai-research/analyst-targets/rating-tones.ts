/** The first matching pattern wins. */
type Rules = readonly (readonly [pattern: RegExp, className: string])[];

const classOf = (rules: Rules, text: string, fallback: string) =>
  rules.find(([pattern]) => pattern.test(text))?.[1] ?? fallback;

const consensusTexts: Rules = [
  [/outperform|buy/i, 'text-gain'],
  [/hold|neutral|equal/i, 'text-warn'],
  [/sell|underperform/i, 'text-loss'],
];

const consensusTints: Rules = [
  [/strong buy|outperform/i, 'bg-gain/12'],
  [/buy/i, 'bg-gain/10'],
  [/hold|neutral|equal/i, 'bg-warn/10'],
  [/sell|underperform/i, 'bg-loss/10'],
];

/** Firms use different grades, so ambiguous words match only as the whole grade. */
const gradeTexts: Rules = [
  [/buy|^(?:outperform|overweight)$/i, 'text-gain'],
  [/hold|equal|^(?:neutral|market perform|sector perform)$/i, 'text-warn'],
  [/sell|^(?:underweight|underperform)$/i, 'text-loss'],
];

export const consensusTextClass = (rating: string): string =>
  classOf(consensusTexts, rating, 'text-soft');

export const ratingBackgroundClass = (rating: string): string =>
  classOf(consensusTints, rating, 'bg-soft/8');

export const ratingTextClass = (grade: string): string => classOf(gradeTexts, grade, 'text-soft');

/** The colour of a target's distance from the current price, in percent. */
export function targetDeltaClass(percent: number): string {
  if (percent > 5) return 'text-gain';
  if (percent > 0) return 'text-soft';
  return percent > -5 ? 'text-warn' : 'text-loss';
}
