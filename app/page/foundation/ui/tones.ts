import { isFigure, type Figure } from '../format';

export const toneText = {
  neutral: 'text-soft',
  accent: 'text-accent',
  gain: 'text-gain',
  loss: 'text-loss',
  warn: 'text-warn',
  info: 'text-info',
  violet: 'text-violet',
  caution: 'text-caution',
  closed: 'text-closed',
};

export type Tone = keyof typeof toneText;

/** The text class of a change: green above zero, red below, else grey. */
export function changeColor(change: Figure): string {
  if (!isFigure(change) || change === 0) return 'text-muted';
  return change > 0 ? toneText.gain : toneText.loss;
}
