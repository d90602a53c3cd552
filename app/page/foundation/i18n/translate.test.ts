import { describe, expect, it } from 'vitest';
import { detectTextDirection } from './text-direction';
import { createTranslate, isTextKey, type TextKey } from './translate';

const english = createTranslate('en');
const hebrew = createTranslate('he');

describe('translate', () => {
  it('replaces each placeholder once, also if the value contains special characters', () => {
    expect(english('watchlist.removeSymbol', { symbol: '{{symbol}} $& $1' })).toBe(
      'Remove {{symbol}} $& $1',
    );
    expect(english('portfolio.positionsTab', { count: 0 })).toBe('Positions (0)');
    expect(hebrew('portfolio.positionsTab', { count: 3 })).toBe('פוזיציות (3)');
    // A bracket at its end would otherwise jump to the other side.
    expect(hebrew('watchlist.removeSymbol', { symbol: 'VOD (LSE)' })).toBe(
      'הסרת \u2068VOD (LSE)\u2069',
    );
    // Hebrew runs from right to left, also after a ticker.
    expect(hebrew('copilot.alert.cancelled', { title: 'AAPL מעל 190' })).toBe(
      'ההתראה בוטלה: \u2067AAPL מעל 190\u2069',
    );
    expect([0, 1, 2].map((count) => english('portfolio.shares', { count }))).toEqual([
      '0 shares',
      '1 share',
      '2 shares',
    ]);
    expect(english('briefing.staleHint', { phase: null })).toBe(
      'This briefing is from earlier today. The market has moved on to .',
    );
  });

  it('keeps a sentence in the direction of its language, whatever name it contains', () => {
    for (const title of ['AAPL מעל 190', 'AAPL above 190']) {
      const key = 'copilot.alert.cancelled';
      expect(detectTextDirection(english(key, { title }))).toBe('ltr');
      expect(detectTextDirection(hebrew(key, { title }))).toBe('rtl');
    }
  });

  it('returns an unknown key unchanged', () => {
    const family = (name: string) => `settings.field.${name}.label` as const;
    expect(english('constructor' as 'layout.data')).toBe('constructor');
    expect(isTextKey(family('IB_PORT'))).toBe(true);
    expect(isTextKey(family('NEW_SETTING'))).toBe(false);
    expect(hebrew(family('NEW_SETTING') as TextKey & `${string}.label`)).toBe(
      'settings.field.NEW_SETTING.label',
    );
  });
});
