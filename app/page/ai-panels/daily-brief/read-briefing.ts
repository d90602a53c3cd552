import { isRecord } from '../../../shared/value-readers';
import type { Tone } from '../../foundation/ui';

export const moodTonePalette = {
  up: 'gain',
  down: 'loss',
  mixed: 'warn',
  quiet: 'neutral',
} as const satisfies Record<string, Tone>;

type MoodTone = keyof typeof moodTonePalette;

const asText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const asRecord = (value: unknown) => (isRecord(value) ? value : {});
const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const asTexts = (value: unknown) => asList(value).map(asText).filter(Boolean);

/** A brief is the agent's own JSON. A field of the wrong type reads as empty; an entry is dropped. */
export function readBriefing(value: unknown) {
  const brief = asRecord(value);
  const mood = asRecord(brief['mood']);
  const portfolio = asRecord(brief['portfolio']);
  const mover = asRecord(portfolio['biggestMover']);
  const tone = asText(mood['tone']);
  const moverSymbol = asText(mover['symbol']);
  return {
    tone: Object.hasOwn(moodTonePalette, tone) ? (tone as MoodTone) : 'quiet',
    headline: asText(mood['headline']),
    summary: asText(mood['summary']),
    news: asList(brief['news'])
      .map(asRecord)
      .map(({ headline, tickers, whyItMatters }) => ({
        headline: asText(headline),
        tickers: asTexts(tickers),
        whyItMatters: asText(whyItMatters),
      }))
      .filter(({ headline }) => headline),
    narrative: asText(portfolio['narrative']),
    biggestMover: moverSymbol
      ? {
          symbol: moverSymbol,
          isDown: mover['direction'] === 'down',
          reason: asText(mover['reason']),
        }
      : null,
    watchToday: asList(brief['watchToday'])
      .map(asRecord)
      .map(({ time, label }) => ({ time: asText(time), label: asText(label) }))
      .filter(({ label }) => label),
    biggerPicture: asText(brief['biggerPicture']),
    followUps: asTexts(brief['followUps']),
  };
}

export type Briefing = ReturnType<typeof readBriefing>;
