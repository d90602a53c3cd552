import type { AccountName } from '../../../shared/broker-records';
import { findPortfolio, type DailyBriefingRecord } from '../../../shared/daily-briefings';
import { readList, readRecord } from '../../../shared/value-readers';
import type { Tone } from '../../foundation/ui';

export const moodTonePalette = {
  up: 'gain',
  down: 'loss',
  mixed: 'warn',
  quiet: 'neutral',
} as const satisfies Record<string, Tone>;

type MoodTone = keyof typeof moodTonePalette;

const asText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const asTexts = (value: unknown) => readList(value).map(asText).filter(Boolean);

/**
 * Reads a brief for the active account, without what it says about others. It is JSON written by
 * the agent: fields of the wrong type read as empty, and such list entries are dropped.
 */
export function readBriefing(record: DailyBriefingRecord, account: AccountName | undefined) {
  const brief = readRecord(record.briefing);
  const mood = readRecord(brief['mood']);
  const ownPortfolio = findPortfolio(record, account);
  const portfolio = readRecord(ownPortfolio);
  const mover = readRecord(portfolio['biggestMover']);
  const tone = asText(mood['tone']);
  const moverSymbol = asText(mover['symbol']);
  return {
    tone: Object.hasOwn(moodTonePalette, tone) ? (tone as MoodTone) : 'quiet',
    headline: asText(mood['headline']),
    summary: asText(mood['summary']),
    news: readList(brief['news'])
      .map(readRecord)
      .map(({ headline, tickers, whyItMatters }) => ({
        headline: asText(headline),
        tickers: asTexts(tickers),
        whyItMatters: asText(whyItMatters),
      }))
      .filter(({ headline }) => headline),
    /** Whether a part of it was written for this account. */
    coversAccount: ownPortfolio !== undefined,
    narrative: asText(portfolio['narrative']),
    biggestMover: moverSymbol
      ? {
          symbol: moverSymbol,
          isDown: mover['direction'] === 'down',
          reason: asText(mover['reason']),
        }
      : null,
    watchToday: readList(brief['watchToday'])
      .map(readRecord)
      .map(({ time, label }) => ({ time: asText(time), label: asText(label) }))
      .filter(({ label }) => label),
    biggerPicture: asText(brief['biggerPicture']),
    followUps: asTexts(brief['followUps']),
  };
}

export type Briefing = ReturnType<typeof readBriefing>;
