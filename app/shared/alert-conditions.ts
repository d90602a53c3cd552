import { readTextList } from './agent-texts';

/** Phrases in which an agent refers to the UI selection instead of the market. */
const selectionPhrases = [
  'context.symbol',
  'selected symbol',
  'selected ticker',
  'selected chart',
  'currently selected',
  'current screen',
  'screen symbol',
  'chart symbol',
  'streaming context',
  'ui selection',
  'user selected',
  'symbol is selected',
  'must be selected',
  'has to be selected',
  'needs to be selected',
  'is the selected',
];

/** In Hebrew: "symbol" close to "tested", "selected" or "on the screen", in either order. */
const hebrewSelection = /סימול.{0,16}(?:נבדק|נבחר|במסך)|(?:נבדק|נבחר|במסך).{0,16}סימול/;

function speaksOfSelection(condition: string): boolean {
  const text = condition.toLowerCase();
  return selectionPhrases.some((phrase) => text.includes(phrase)) || hebrewSelection.test(text);
}

/**
 * Returns up to `limit` conditions, dropping those about the UI selection. An alert watches its own
 * symbol whatever the screen shows, so they would mislead the user.
 */
export function sanitizeAlertConditions(conditions: unknown, limit: number): string[] {
  return readTextList(conditions, Infinity)
    .filter((condition) => !speaksOfSelection(condition))
    .slice(0, limit);
}
