/*
 * Plays moments of the day through an engine, and checks at which of them a strategy with set
 * times runs, runs late, waits or misses its time. `play` takes the expected table as its script:
 * the keys become contexts for one engine, and the outcomes come back under the same keys. Each
 * outcome depends on what the engine remembers of the earlier moments, so their order is part of
 * each case. The last test asks listSetTimes directly about days on which the clocks change.
 */
import { describe, expect, it } from 'vitest';
import type { AccountSnapshot, BrokerPosition } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeContext } from '../fixtures/make-context';
import { counts, evaluates, makeStrategy, startEngine } from '../fixtures/start-engine';
import { listSetTimes, type SetTime } from './set-times';

describe('a strategy with missing bars at its trigger time', () => {
  // Neither trigger has a window of its own, so each gets the default of 30 seconds: 15:55:30 is
  // in time, 15:55:31 is late.
  const triggers = `[{ key: 'buy', at: '10:00' }, { key: 'sell', at: '15:55' }]`;
  // The summary names the trigger of the run. An outcome that repeats at later moments is the
  // report of that run, not another run.
  const code = evaluates(`
    return sdk.schedule.once() ? { matched: true, summary: context.schedule.currentTriggerKey } : null;`);
  const atSetTimes = (body: string) =>
    `${body} exports.metadata = { schedule: { triggers: ${triggers} } };`;
  const missingBars = { '1 min': { text: 'Refused.' } };
  /**
   * Returns the outcome by the time in New York. Suffixes: `?` the bars are missing, `~` the price is
   * old, `-` there is no position, `!` the account can't be read, `*` it is loading. A time with `+`
   * is of the next day.
   */
  const play = (expected: object, { symbol = 'AAPL', definition = {}, body = code } = {}) => {
    const strategy = makeStrategy({ code: atSetTimes(body), definition, symbols: [symbol] });
    const evaluate = startEngine([strategy]);
    // Keys such as '15:55:05?' don't look like integers, so an object keeps them in the order in
    // which they are written.
    const outcomes = Object.keys(expected).map((moment) => {
      const time = moment.replace('+', '');
      const now = `2026-01-0${time === moment ? 5 : 6}T${time.slice(0, 8)}-05:00`;
      // The old price stays at 15:50:00 of the first day, so at 15:55:05 it is about five minutes
      // old.
      const lastUpdate = time.endsWith('~') ? '2026-01-05T15:50:00-05:00' : now;
      const watchItem = { lastPrice: 100, lastUpdate, status: 'streaming' };
      // The suffix starts after the eight characters of the time. Those without an entry here,
      // such as `?`, leave the account loaded.
      const accountStatus = ({ '!': 'failed', '*': 'loading' } as const)[time.slice(8)] ?? 'loaded';
      const position = time.endsWith('-') ? 0 : 10;
      // An account that isn't loaded gives null as position, while `-` gives a position of 0. The
      // engine has to keep the two apart: not knowing the position makes a set time wait, having
      // none drops it.
      const context = makeContext(50, {
        symbol,
        now,
        watchItem,
        accountStatus,
        position: accountStatus === 'loaded' ? ({ position } as BrokerPosition) : null,
        openOrders: [],
        portfolioSnapshot: { broker: 'ib', tradingMode: 'paper' } as AccountSnapshot,
        ...(time.endsWith('?') && { missingBars }),
      });
      const [{ report, passedTimes }] = evaluate(context) as [ClientStrategyEvaluation];
      const passed = passedTimes.map(({ isMissed, at }) => `${isMissed ? 'missed' : 'late'} ${at}`);
      // Only what is there gets into the text: a run in time reads 'sell', a late one 'sell,true',
      // and a time that still waits 'late 15:55'.
      return [moment, [report?.result.summary, report?.isLate, ...passed].filter(Boolean).join()];
    });
    return Object.fromEntries(outcomes) as Record<string, string>;
  };

  // In the first case the bars are missing when the window ends at 15:55:30, so 15:55 is listed as
  // late at 15:57:00 and run at 15:58:00, the first moment with bars. A sleep is made up for
  // because the engine was there before the set time; the last case starts at 15:55:31, after the
  // window, and owes nothing. From 16:00:00 on, the time is missed instead of late.
  it.each<[string, Record<string, string>]>([
    [
      'runs late, once',
      {
        '15:55:05?': '',
        '15:57:00?': 'late 15:55',
        '15:58:00': 'sell,true',
        '15:58:05': 'sell,true',
        '15:59:00': 'sell,true',
      },
    ],
    [
      'runs late after the computer slept',
      { '15:54:50': '', '15:55:50': 'sell,true', '15:56:00': 'sell,true' },
    ],
    [
      'is missed if the computer slept until the close',
      { '15:54:50': '', '16:05:00': 'missed 15:55' },
    ],
    [
      'runs late for each trigger',
      {
        '10:00:05?': '',
        '15:55:05?': 'late 10:00',
        '15:56:00': 'buy,true',
        '15:56:05': 'sell,true',
      },
    ],
    [
      'runs although a late one took its window',
      { '09:59:00': '', '15:55:25': 'buy,true', '15:55:45': 'sell,true' },
    ],
    [
      'waits for a current price',
      { '15:55:05?': '', '15:57:00~': 'late 15:55', '15:57:05': 'sell,true' },
    ],
    ['does not run late without a position', { '15:55:05?': '', '15:57:00-': '', '15:57:05-': '' }],
    [
      'runs in its window if the bars arrive in time',
      { '15:55:05?': '', '15:55:20': 'sell', '15:57:00': 'sell' },
    ],
    [
      'does not run again after a second wait',
      { '15:55:05': 'sell', '15:55:10?': 'sell', '15:57:00': 'sell' },
    ],
    [
      'is missed after the close',
      { '15:55:05?': '', '16:00:00': 'missed 15:55', '16:30:00': 'missed 15:55' },
    ],
    [
      'runs late, once, if the account can’t be read in time',
      {
        '15:55:05!': '',
        '15:56:00!': 'late 15:55',
        '15:57:00': 'sell,true',
        '15:57:05!': 'sell,true',
        '15:58:00': 'sell,true',
      },
    ],
    [
      'runs late, once, if the account loads after its window',
      {
        '15:55:05*': '',
        '15:56:00*': 'late 15:55',
        '15:57:00': 'sell,true',
        '15:58:00': 'sell,true',
      },
    ],
    [
      'does not run late if the account turns out to have no position',
      { '10:00:05!': '', '10:01:00!': 'late 10:00', '10:02:00-': '', '10:03:00': '' },
    ],
    [
      'is missed if the account can’t be read until the close',
      {
        '15:55:05*': '',
        '15:59:00!': 'late 15:55',
        '16:00:00': 'missed 15:55',
        '16:01:00': 'missed 15:55',
      },
    ],
    ['does not run if the engine started after its window', { '15:55:31?': '', '15:56:00': '' }],
  ])('%s', (_, outcomes) => {
    expect(play(outcomes)).toEqual(outcomes);
  });

  // At 09:31:00 neither trigger of the new day has come, so 15:55 of the day before is still the
  // last one, and missed because its session is over. By 10:05:00 the new day's 10:00 has come,
  // and it runs late as on any other day.
  it.each<[string, Record<string, string>]>([
    ['is missed', { '15:54:50': '', '+09:31:00': 'missed 15:55' }],
    ['is missed if it waited', { '15:55:05?': '', '+09:31:00': 'missed 15:55' }],
    ['is missed for want of the account', { '15:55:05!': '', '+09:31:00': 'missed 15:55' }],
    [
      'is missed until the position is closed',
      { '15:54:50': '', '+09:31:00': 'missed 15:55', '+09:32:00-': '' },
    ],
    ['is no loss without a position', { '15:54:50-': '', '+09:31:00-': '' }],
    ['isn’t missed if it ran', { '15:55:05': 'sell', '+09:31:00': '' }],
    ['of the next day runs late', { '15:55:05': 'sell', '+10:05:00': 'buy,true' }],
  ])('that passes in a sleep into the next day %s', (_, outcomes) => {
    expect(play(outcomes)).toEqual(outcomes);
  });

  it('runs once in its window, although a late one comes between', () => {
    // The first run isn't late, so it is for 15:55; the second is, so it makes up for 10:00. At
    // 15:55:15 the window of 15:55 is still open, but the count stays at 2.
    const outcomes = {
      '09:59:00': '',
      '15:55:05~': 'Run 1',
      '15:55:10': 'Run 2,true',
      '15:55:15': 'Run 2,true',
    };
    expect(play(outcomes, { body: counts })).toEqual(outcomes);
  });

  it('runs at any time for a crypto pair', () => {
    // For a stock 16:30 would be past the close, and the time missed. A pair has no session that
    // ends.
    const outcomes = { '15:55:05?': '', '16:30:00': 'sell,true' };
    expect(play(outcomes, { symbol: 'BTC-USD' })).toEqual(outcomes);
  });

  it.each([
    ['waits for a current price, to exit live', 'live', ['', 'late 15:55', 'sell,true']],
    ['runs on an old price, to ask or to alert', 'manual', ['sell', 'sell', 'sell']],
  ])('%s', (_, executionMode, [first, second, third]) => {
    // For the manual strategy the first moment already runs, in its window, and the other two
    // repeat that report. The live one waits until 15:58:00 and is late by then.
    const outcomes = { '15:55:05~': first, '15:57:00~': second, '15:58:00': third };
    expect(play(outcomes, { definition: { executionMode } })).toEqual(outcomes);
  });

  it('runs late without a position if it only alerts', () => {
    // An alert has nothing to sell, so a position of 0 doesn't cancel the set time as it does for
    // a strategy that exits.
    const outcomes = { '15:55:05?': '', '15:57:00-': 'sell,true' };
    expect(play(outcomes, { definition: { executionMode: 'alert' } })).toEqual(outcomes);
  });
});

// New York changes its clocks at 02:00, so 01:00 in March is still five hours behind UTC, and
// 00:30 in November still four. Counting back from noon by the seconds on the clock would be an
// hour off. Both days are Sundays, which only a crypto pair has set times on.
it.each([
  ['2026-03-08', '01:00', '2026-03-08T06:00:00.000Z'],
  ['2026-11-01', '00:30', '2026-11-01T04:30:00.000Z'],
])('on %s, a set time before the change of the clocks comes at its time', (day, at, expected) => {
  const context = makeContext(50, { symbol: 'BTC-USD', now: `${day}T12:00:00-05:00` });
  const [{ startsAt }] = listSetTimes({ triggers: [{ key: 'flat', at }] }, context, true) as [
    SetTime,
  ];
  expect(new Date(startsAt).toISOString()).toBe(expected);
});
