/*
 * Turns the fields of a stock analysis into what the page shows: translated labels, tones and
 * price text. Labels are looked up at runtime and fall back to the given string, while the tone
 * tables take their keys from the shared analysis types.
 */
import type { StockAnalysis, StockAnalysisLevel } from '../../../shared/stock-analysis';
import { isFigure, roundHalfAwayFromZero, type Figure } from '../format';
import { isTextKey, type Translate } from '../i18n';
import type { Tone } from '../ui';

type LabelFamily =
  'levelKind' | 'strength' | 'bias' | 'confidenceLabel' | 'side' | 'timeframe' | 'session';

/** Translates a label of an analysis; an unknown one is returned unchanged. */
export function translateAnalysisLabel(value: string, family: LabelFamily, t: Translate): string {
  // Lower-casing must come before the underscores go, or it would undo the capitals: ` Prev_Close
  // ` becomes `prev_close`, then `prevClose`.
  const name = value
    .trim()
    .toLowerCase()
    .replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());
  const key = `stockAnalysis.${family}.${name}` as const;
  return isTextKey(key) ? t(key) : value;
}

export const biasTones: Readonly<Record<StockAnalysis['bias'], Tone>> = {
  long: 'gain',
  short: 'loss',
  neutral: 'caution',
  wait: 'info',
};

export const levelTones: Readonly<Record<StockAnalysisLevel['kind'], Exclude<Tone, 'neutral'>>> = {
  support: 'gain',
  target: 'gain',
  resistance: 'loss',
  stop: 'loss',
  pivot: 'caution',
  entry: 'caution',
  vwap: 'violet',
  prev_close: 'closed',
  premarket_high: 'info',
  premarket_low: 'info',
  session_high: 'info',
  session_low: 'info',
};

export const strengthTones: Readonly<Record<StockAnalysisLevel['strength'], Tone>> = {
  strong: 'gain',
  medium: 'caution',
  weak: 'closed',
};

/** As many decimals as the price needs: 184.50, 12.5, 0.1235. */
export function formatAnalysisPrice(price: Figure): string {
  // Null and NaN end here, so the arithmetic below sees real numbers.
  if (!isFigure(price)) return '--';
  // The limit is compared with the unrounded price, so 99.99999 takes the four-decimal branch and
  // shows as 100, not 100.00.
  return Math.abs(price) >= 100
    ? roundHalfAwayFromZero(price).toFixed(2)
    : String(roundHalfAwayFromZero(price, 4));
}
