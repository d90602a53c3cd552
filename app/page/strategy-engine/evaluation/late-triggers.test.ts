/*
 * Plays a strategy with two set times through sequences of moments and compares what is reported
 * at each. `play` turns every moment into a context, passes them in order to one engine and
 * shortens each evaluation to a string. The order matters: whether a trigger that has passed runs
 * late, is missed or is over depends on what the engine noted at the checks before it. A report
 * stays in place after its run, so a repeated outcome in a table doesn't mean a second run.
 */
import { describe, expect, it } from 'vitest';
import type { BrokerPosition } from '../../../shared/broker-records';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeContext } from '../fixtures/make-context';
import { evaluates, makeStrategy, startEngine } from '../fixtures/start-engine';

describe('a strategy with missing bars at its trigger time', () => {
  const triggers = `[{ key: 'buy', at: '10:00' }, { key: 'sell', at: '15:55' }]`;
  // Returns null when `once` is false, so a run that it turns down would not have the trigger's
  // key as its summary.
  const code = evaluates(`
    return sdk.schedule.once() ? { matched: true, summary: context.schedule.currentTriggerKey } : null;`);
  const atSetTimes = makeStrategy({
    code: `${code} exports.metadata = { schedule: { triggers: ${triggers} } };`,
  });
  // The strategy names no bar size, so it is evaluated on the default, '1 min', and this is the
  // series that has to be missing.
  const missingBars = { '1 min': 'Refused.' };
  /**
   * Returns the outcome at these times in New York. Suffixes: `?` the bars are missing, `~` the
   * price is old, `-` there is no position, `!` the account can't be read, `*` it is loading. A
   * time with `+` is of the next day.
   */
  const play = (symbol: string, times: string[], definition = {}) => {
    const evaluate = startEngine([{ ...atSetTimes, definition, symbols: [symbol] }]);
    return times.map((moment) => {
      // Only `+` stands in front, so it can be combined with one suffix: '+09:31:00-' is 09:31 on
      // January 6, without a position.
      const time = moment.replace('+', '');
      const now = `2026-01-0${time === moment ? 5 : 6}T${time.slice(0, 8)}-05:00`;
      // An old price is always from 15:50 on the first day, which makes it seven minutes old at
      // 15:57.
      const lastUpdate = time.endsWith('~') ? '2026-01-05T15:50:00-05:00' : now;
      const watchItem = { lastPrice: 100, lastUpdate, status: 'streaming' };
      const accountStatus = ({ '!': 'failed', '*': 'loading' } as const)[time.slice(8)] ?? 'loaded';
      const position = time.endsWith('-') ? 0 : 10;
      // Until the account has loaded, the position is null, which means unknown; a loaded account
      // without one has a position of 0.
      const context = makeContext(50, {
        symbol,
        now,
        watchItem,
        accountStatus,
        position: accountStatus === 'loaded' ? ({ position } as BrokerPosition) : null,
        ...(time.endsWith('?') && { missingBars }),
      });
      const [{ report, lateRun }] = evaluate(context) as [ClientStrategyEvaluation];
      const late =
        lateRun && `${lateRun.isMissed ? 'missed' : 'late'} ${lateRun.at} ${lateRun.missing}`;
      // Empty parts drop out: 'sell' ran in its window, 'sell,true' ran late, 'late 15:55 prices'
      // still waits, and '' has neither a result nor a notice.
      return [report?.result.summary, report?.isLate, late].filter(Boolean).join();
    });
  };

  // In rows that begin in the afternoon, the 10:00 trigger is over at the first check, so only
  // 15:55 counts. Where both wait, the earlier one is reported and runs first, the other at the
  // next check. For the sleep until 16:05, `isSessionOver` asks about minutes 955 to 965; the
  // close at 960 lies between them, so the trigger is missed.
  it.each([
    [
      'runs late, once',
      'AAPL',
      ['15:55:05?', '15:57:00?', '15:58:00', '15:58:05', '15:59:00'],
      ['', 'late 15:55 prices', 'sell,true', 'sell,true', 'sell,true'],
    ],
    [
      'runs late after the computer slept',
      'AAPL',
      ['15:54:50', '15:55:50', '15:56:00'],
      ['', 'sell,true', 'sell,true'],
    ],
    [
      'is missed if the computer slept until the close',
      'AAPL',
      ['15:54:50', '16:05:00'],
      ['', 'missed 15:55 computer'],
    ],
    [
      'runs late for each trigger',
      'AAPL',
      ['10:00:05?', '15:55:05?', '15:56:00', '15:56:05'],
      ['', 'late 10:00 prices', 'buy,true', 'sell,true'],
    ],
    [
      'waits for a current price',
      'AAPL',
      ['15:55:05?', '15:57:00~', '15:57:05'],
      ['', 'late 15:55 prices', 'sell,true'],
    ],
    [
      'does not run late without a position',
      'AAPL',
      ['15:55:05?', '15:57:00-', '15:57:05-'],
      ['', '', ''],
    ],
    [
      'runs in its window if the bars arrive in time',
      'AAPL',
      ['15:55:05?', '15:55:20', '15:57:00'],
      ['', 'sell', 'sell'],
    ],
    [
      'does not run again after a second wait',
      'AAPL',
      ['15:55:05', '15:55:10?', '15:57:00'],
      ['sell', 'sell', 'sell'],
    ],
    [
      'is missed after the close',
      'AAPL',
      ['15:55:05?', '16:00:00', '16:30:00'],
      ['', 'missed 15:55 prices', 'missed 15:55 prices'],
    ],
    [
      'runs late, once, if the account can’t be read in time',
      'AAPL',
      ['15:55:05!', '15:56:00!', '15:57:00', '15:57:05!', '15:58:00'],
      ['', 'late 15:55 account', 'sell,true', 'sell,true', 'sell,true'],
    ],
    [
      'runs late, once, if the account loads after its window',
      'AAPL',
      ['15:55:05*', '15:56:00*', '15:57:00', '15:58:00'],
      ['', 'late 15:55 account', 'sell,true', 'sell,true'],
    ],
    [
      'does not run late if the account turns out to have no position',
      'AAPL',
      ['10:00:05!', '10:01:00!', '10:02:00-', '10:03:00'],
      ['', 'late 10:00 account', '', ''],
    ],
    [
      'is missed if the account can’t be read until the close',
      'AAPL',
      ['15:55:05*', '15:59:00!', '16:00:00', '16:01:00'],
      ['', 'late 15:55 account', 'missed 15:55 account', 'missed 15:55 account'],
    ],
    ['runs at any time for a crypto pair', 'BTC-USD', ['15:55:05?', '16:30:00'], ['', 'sell,true']],
    [
      'does not run if the engine started after its window',
      'AAPL',
      ['15:55:31?', '15:56:00'],
      ['', ''],
    ],
  ])('%s', (_, symbol, times, expected) => {
    expect(play(symbol, times)).toEqual(expected);
  });

  // On a new day, `findMissed` looks at the day before as if it were midnight, so each of its
  // triggers has started. It reports the last one still open, and only if the strategy could act
  // at its last check. A trigger of the new day itself counts as expected, so 10:00 runs late at
  // 10:05.
  it.each([
    ['is missed', ['15:54:50', '+09:31:00'], ['', 'missed 15:55 computer']],
    ['is no loss without a position', ['15:54:50-', '+09:31:00-'], ['', '']],
    ['isn’t missed if it ran', ['15:55:05', '+09:31:00'], ['sell', '']],
    ['of the next day runs late', ['15:55:05', '+10:05:00'], ['sell', 'buy,true']],
  ])('that passes in a sleep into the next day %s', (_, times, expected) => {
    expect(play('AAPL', times)).toEqual(expected);
  });

  // In manual mode the first check runs on a price that is five minutes old, inside the window,
  // and nothing is left to run late. In live mode the same check only starts the wait.
  it.each([
    ['waits for a current price, to exit live', 'live', ['', 'late 15:55 prices', 'sell,true']],
    ['runs on an old price, to ask or to alert', 'manual', ['sell', 'sell', 'sell']],
  ])('%s', (_, executionMode, expected) => {
    const times = ['15:55:05~', '15:57:00~', '15:58:00'];
    expect(play('AAPL', times, { executionMode })).toEqual(expected);
  });

  // With nothing to exit, a strategy that trades would have its late trigger ended, as in the
  // table above. One that only alerts can act without a position.
  it('runs late without a position if it only alerts', () => {
    const times = ['15:55:05?', '15:57:00-'];
    expect(play('AAPL', times, { executionMode: 'alert' })).toEqual(['', 'sell,true']);
  });
});
