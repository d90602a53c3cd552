import { expect, it } from 'vitest';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeMatch } from '../../strategy-engine/fixtures/make-match';
import type { StrategySeries } from '../types';
import { findStrategyNotices } from './strategy-notices';

const time = '2026-03-02T20:56:00.000Z';
const failed: StrategySeries = { bars: [], history: 'failed', error: { text: 'HTTP 429' } };
const empty: StrategySeries = { bars: [], history: 'empty', error: null };
const series = {
  AAPL: { '1 min': failed },
  MSFT: { '1 min': failed },
  QUIET: { '1 min': empty },
};
const wait = (
  symbol: string,
  since: string,
  passed: ClientStrategyEvaluation['passedTimes'][number] | null = null,
  waitsFor: CodedText = { text: 'Bars.' },
) => ({
  ...makeMatch({ symbol, time }),
  waitsFor,
  waitsSince: since,
  passedTimes: passed ? [passed] : [],
});
const late = { dateEt: '2026-03-02', at: '15:55', isMissed: false };
const missed = { ...late, dateEt: '2026-02-27', isMissed: true };
const elsewhere = codedText('HELD_ELSEWHERE', { symbol: 'AAPL', account: 'Alpaca' });

it.each([
  [
    'lists a strategy once, with its symbols',
    [wait('AAPL', '2026-03-02T20:55:00.000Z'), wait('MSFT', '2026-03-02T20:55:00.000Z')],
    ['waiting AAPL,MSFT  HTTP 429'],
  ],
  [
    'skips a history that was requested moments ago',
    [wait('AAPL', '2026-03-02T20:55:55.000Z')],
    [],
  ],
  ['skips a symbol without trades', [wait('QUIET', '2026-03-02T14:00:00.000Z')], []],
  ['reports a late run at once', [wait('QUIET', time, late)], ['late QUIET 15:55 null']],
  [
    'reports no failed history while the account is missing',
    [wait('AAPL', time, late, codedText('ACCOUNT_LOADING'))],
    ['lateForAccount AAPL 15:55 null'],
  ],
  [
    'reports late runs in another account only once they are missed',
    [wait('AAPL', time, late, elsewhere), wait('MSFT', time, missed, elsewhere)],
    [`heldElsewhere AAPL,MSFT  ${elsewhere.text}`, 'missed MSFT 2026-02-27 15:55 null'],
  ],
  [
    'tells of a time that can’t be read',
    [wait('QUIET', time, null, codedText('TIME_UNREADABLE', { time: '3:55 PM' }))],
    [expect.stringContaining('badTime QUIET  "3:55 PM"')],
  ],
  [
    'keeps reporting a missed run',
    [{ ...wait('AAPL', time, missed), waitsFor: null }],
    ['missed AAPL 2026-02-27 15:55 null'],
  ],
  [
    'tells what is wrong, new or forgotten',
    [
      {
        ...makeMatch({ symbol: 'AAPL', time }),
        compilationError: 'Unexpected token (line 2)',
        newRules: 'x',
        split: { factor: 2, date: '2026-03-02' },
      },
    ],
    ['failed AAPL  Unexpected token (line 2)', 'changed AAPL x null', 'split AAPL 2026-03-02 null'],
  ],
])('%s', (_, runs, expected) => {
  const waits = findStrategyNotices(runs, series);
  expect(
    waits.map(
      ({ kind, symbols, at, error }) => `${kind} ${symbols.join()} ${at} ${error?.text ?? null}`,
    ),
  ).toEqual(expected);
});
