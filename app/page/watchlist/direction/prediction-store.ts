/** Predictions by what was asked for. They outlive the screen, not the page. */
import type { DirectionProvider } from '../../../shared/direction-predictions';
import type { Language } from '../../foundation/i18n';
import type { Desk } from '../desk/desk';
import type { StoredDirectionPrediction } from '../types';

let remembered: Readonly<Record<string, StoredDirectionPrediction>> = {};

export const readPredictions = () => remembered;

/** In place of an earlier one of the same kind. */
export function putPrediction(
  { direction }: Pick<Desk, 'direction'>,
  key: string,
  prediction: StoredDirectionPrediction,
): void {
  remembered = { ...remembered, [key]: prediction };
  direction.set({ predictions: remembered });
}

/** 0.50 is the same target as 0.5. */
export const formatTargetPercent = (target: number) => String(Number(target.toFixed(3)));

/** NaN for what begins with no number. */
export const readTargetPercent = (text: string) => Number.parseFloat(text);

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
