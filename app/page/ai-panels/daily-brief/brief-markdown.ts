import type { AccountName } from '../../../shared/broker-records';
import type { DailyBriefingRecord } from '../../../shared/daily-briefings';
import type { Translate } from '../../foundation/i18n';
import { readBriefing } from './read-briefing';

/** Without the two spaces, Markdown runs a heading and its text together. */
const LINE_BREAK = '  \n';

const joinPresent = (parts: (string | null)[], separator: string) =>
  parts.filter(Boolean).join(separator);

/** The brief as a chat message. */
export function writeBriefMarkdown(
  record: DailyBriefingRecord,
  account: AccountName | undefined,
  t: Translate,
): string {
  const brief = readBriefing(record, account);
  const { headline, biggestMover: mover } = brief;
  const section = (name: 'news' | 'portfolio' | 'watchToday' | 'biggerPicture', lines: string[]) =>
    lines.some(Boolean)
      ? joinPresent([`**${t(`briefing.section.${name}`)}**`, ...lines], LINE_BREAK)
      : '';

  const news = brief.news.map(({ headline, tickers, whyItMatters }) => {
    const about = tickers.length > 0 ? ` (${tickers.join(', ')})` : '';
    return joinPresent([`- **${headline}**${about}`, whyItMatters], ' — ');
  });
  const moverLine = mover ? joinPresent([`- ${mover.symbol}`, mover.reason], ': ') : '';
  const watched = brief.watchToday.map(
    ({ time, label }) => `- ${joinPresent([time, label], ' — ')}`,
  );

  return joinPresent(
    [
      `### ${t('briefing.title')} · ${t(`briefing.phase.${record.phase}`)} · ${record.tradingDate}`,
      joinPresent([headline && `**${headline}**`, brief.summary], LINE_BREAK),
      section('news', news),
      section('portfolio', [brief.narrative, moverLine]),
      section('watchToday', watched),
      section('biggerPicture', [brief.biggerPicture]),
      `_${t('briefing.disclaimer')}_`,
    ],
    '\n\n',
  );
}
