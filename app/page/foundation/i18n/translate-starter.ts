import { starterTexts } from '../../../shared/starter-texts';
import type { Translate } from './translate';

const starters = Object.entries(starterTexts) as [keyof typeof starterTexts, { en: string }][];

/**
 * Writes the name or description of a ready-made strategy in the user's language. A name may end with
 * its symbol, as in "VWAP Reclaim (SPY)". Other texts stay as they are.
 */
export function translateStarter(t: Translate, text: string): string {
  const found = starters.find(([, { en }]) => text === en || text.startsWith(`${en} (`));
  if (!found) return text;
  const [key, { en }] = found;
  return t(key) + text.slice(en.length);
}
