/** Predictions by `predictionKey`. */
import type { DirectionProvider } from '../../../shared/direction-predictions';
import type { Language } from '../../foundation/i18n';
import type { Desk } from '../desk/desk';
import type { StoredDirectionPrediction } from '../types';

/** Replaces an earlier prediction with the same key. */
export function putPrediction(
  { direction }: Pick<Desk, 'direction'>,
  key: string,
  prediction: StoredDirectionPrediction,
): void {
  direction.set(({ predictions }) => ({ predictions: { ...predictions, [key]: prediction } }));
}

/** Normalizes the target: 0.50 is the same as 0.5. */
export const formatTargetPercent = (target: number) => String(Number(target.toFixed(3)));

/** Null unless the text starts with a number above 0. */
export function readTargetPercent(text: string): number | null {
  const typed = Number.parseFloat(text);
  return typed > 0 && Number.isFinite(typed) ? typed : null;
}

export interface PredictionKind {
  symbol: string;
  language: Language;
  provider: DirectionProvider;
  horizonMinutes: number;
  targetPercent: number;
}

export function predictionKey(kind: PredictionKind): string {
  const { symbol, language, provider, horizonMinutes, targetPercent } = kind;
  const target = formatTargetPercent(targetPercent);
  return [symbol.toUpperCase(), language, provider, horizonMinutes, target].join('::');
}
