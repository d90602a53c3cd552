/** Translates texts that arrive as English data. Unknown texts are returned unchanged. */
import { isHebrew, pickByLanguage, useI18n, type Language } from '../../../foundation/i18n';
import { loadingCopy, marketRegimeCopy, mixedCopy, noDataCopy } from '../model/regime-copy';
import type { MarketHero } from '../types';
import { marketIntelHebrewLabels, marketSectorHebrewLabels } from './hebrew-labels';
import { marketIntelStrings } from './strings';

/** Own keys only: a label may be any text, such as "constructor". */
function lookUp<Value>(table: Record<string, Value>, key = ''): Value | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

/** For headings, categories, and the names of sectors and assets. Matches exactly. */
export function localizeLabel(text: string | null | undefined, language: Language): string {
  if (!text) return '';
  if (!isHebrew(language)) return text;
  return lookUp(marketIntelHebrewLabels, text) ?? lookUp(marketSectorHebrewLabels, text) ?? text;
}

/** For the reasons of opportunities and the insights of watch items. */
export function localizeReason(text: string, language: Language): string {
  if (!isHebrew(language)) return text;
  const price = /^Approaching resistance near (\$.+)$/.exec(text)?.[1];
  if (price) return `מתקרב להתנגדות סביב ${price}`;
  const ratio = /^(\d+(?:\.\d+)?)x average volume$/.exec(text)?.[1];
  if (ratio) return `נפח גבוה פי ${ratio} מהממוצע`;
  return lookUp(marketIntelHebrewLabels, text) ?? text;
}

export function localizeBreadthSource(text: string, language: Language): string {
  const [, name = text, count] = /^(.+) (\(\d+\))$/.exec(text) ?? [];
  return [localizeLabel(name, language), count].filter(Boolean).join(' ');
}

const ruleBasedCopies = [loadingCopy, noDataCopy, mixedCopy, ...Object.values(marketRegimeCopy)];

/** Sentence by sentence, because the hero leaves out those that the figures deny. */
const hebrewSentences = new Map(
  ruleBasedCopies.flatMap(({ narrative }) =>
    narrative.map(([english, hebrew]) => [english, hebrew] as const),
  ),
);

/** An AI story stays as written, whatever its theme is called. */
export function localizeHero(hero: MarketHero, language: Language): MarketHero {
  if (!isHebrew(language)) return hero;
  const copy = ruleBasedCopies.find(({ headline }) => headline === hero.headline);
  return {
    ...hero,
    headline: copy?.hebrewHeadline ?? hero.headline,
    narrative: hero.narrative.map((sentence) => hebrewSentences.get(sentence) ?? sentence),
    confidenceLabel: localizeLabel(hero.confidenceLabel, language),
  };
}

export function flowDirectionLabel(direction: string, language: Language): string {
  if (direction === 'inflow') return pickByLanguage(language, 'Inflow', 'זרימה פנימה');
  if (direction === 'outflow') return pickByLanguage(language, 'Outflow', 'זרימה החוצה');
  return pickByLanguage(language, 'Neutral', 'ניטרלי');
}

export function catalystConfidenceLabel(confidence: string, language: Language): string {
  const level = lookUp({ high: 'High', medium: 'Medium' }, confidence) ?? 'Low';
  return localizeLabel(`${level} confidence`, language);
}

export function calendarTypeLabel(type: string, language: Language): string {
  const label = lookUp({ earnings: 'Earnings', economic: 'Economic' }, type) ?? 'Event';
  return localizeLabel(label, language);
}

/** The page's fixed texts, and `localizeLabel` for the current language. */
export function useMarketTexts() {
  const { language } = useI18n();
  return {
    language,
    strings: marketIntelStrings(language),
    label: (text: string) => localizeLabel(text, language),
  };
}
