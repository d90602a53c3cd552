/** What a colour says about a thing. */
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
