/*
 * Plays out the times around a strategy's set times and checks whether the run due then comes,
 * comes late, is missed or is repeated. A test creates one browser, whose memory outlasts the
 * windows opened in it, and feeds these windows, or engines built on that memory, one moment after
 * another. What a moment leaves in memory decides the outcome of the next, so the moments have to
 * run in the order given. The outcome is read from the report's summary, which often holds a count
 * of runs: an unchanged number means that nothing ran again.
 */
import { describe, expect, it, test } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { createEvaluationEngine } from '../evaluation/engine';
import { counts, createBrowser, holds, swing } from '../fixtures/browser-windows';
import { makeContext } from '../fixtures/make-context';
import { planStrategies } from '../plan-strategies';

describe('a set time at which the app was closed', () => {
  const more = `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '15:55' }] } };`;
  /**
   * Reloads the page at each time in New York; `?`: without prices. Returns what the strategy has done
   * by then.
   */
  const play = (held: (number | 'entry')[], ...times: string[]) => {
    // The browser is created once for the whole course, while `open` is called at each time. So a
    // step knows of the earlier ones only what they left in the browser's memory.
    const { open } = createBrowser(counts, more);
    return times.map((time, index) => {
      // The first 19 characters are the date and time, so the slice drops a closing `?`. The
      // offset can be fixed because the dates are in January, when New York has standard time.
      const now = `${time.slice(0, 19)}-05:00`;
      // Without the `?` this is `false`, and spreading `false` below adds no field.
      const missingBars = time.endsWith('?') && { missingBars: { '1 min': { text: 'Refused.' } } };
      const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
      // Read by position, so `held` needs an entry for each time.
      const shares = held[index]!;
      const account = shares === 'entry' ? holds(0, { entry: true }) : holds(shares);
      const moment = { ...account, now, watchItem, ...missingBars };
      const [{ report, passedTimes }] = open(swing)(50, moment) as [ClientStrategyEvaluation];
      // `join` writes null and undefined as empty text. So `,,` means no run and no passed time,
      // `1,true,` a late first run, `,,false` a time that has passed but can still be made up for,
      // and `,,true` one that is missed.
      return [report?.result.summary, report?.isLate, passedTimes[0]?.isMissed].join();
    });
  };

  // The columns are the name, the position at each time, the times, and what is seen at each. In
  // the first row nothing has run at 15:50; at 15:57 the run of 15:55 comes two minutes late; at
  // 15:58 the same late report is seen again, with the count still at 1. Where the expected text
  // goes back to `,,`, the earlier run no longer counts for the shares that are held now.
  it.each<[string, (number | 'entry')[], string[], string[]]>([
    [
      'comes late',
      [10, 10, 10],
      ['05T15:50:00', '05T15:57:00', '05T15:58:00'],
      [',,', '1,true,', '1,true,'],
    ],
    [
      'comes late if it waited for prices before',
      [10, 10, 10],
      ['05T15:50:00', '05T15:56:30?', '05T15:57:40'],
      [',,', ',,false', '1,true,'],
    ],
    ['isn’t repeated', [10, 10], ['05T15:55:05', '05T15:55:45'], ['1,false,', '1,false,']],
    ['was for other shares', [0, 10], ['05T15:50:00', '05T15:57:00'], [',,', ',,']],
    [
      'isn’t for shares that come after its run',
      [0, 10],
      ['05T15:55:05', '05T15:57:00'],
      ['1,false,', ',,'],
    ],
    [
      'isn’t for those of an entry that fills after its run',
      ['entry', 10],
      ['05T15:55:05', '05T15:57:00'],
      ['1,false,', ',,'],
    ],
    [
      'isn’t for a position that has turned around since its run',
      [10, -2],
      ['05T15:55:05', '05T15:57:00'],
      ['1,false,', ',,'],
    ],
    ['is over without shares', [10, 0], ['05T15:50:00', '05T15:57:00'], [',,', ',,']],
    [
      'is missed the next day, until it comes again',
      [10, 10, 10, 10, 10],
      ['05T15:50:00', '06T10:15:00', '06T10:18:00', '06T15:57:00', '06T15:58:00'],
      [',,', ',,true', ',,true', '1,true,', '1,true,'],
    ],
  ])('%s', (_, held, times, expected) => {
    expect(play(held, ...times.map((time) => `2026-01-${time}`))).toEqual(expected);
  });

  // The position goes from 0 to 10 as in the row about other shares, but here the 10 are marked as
  // the strategy's own. That alone makes the exit of 15:55 due at 15:57.
  it('comes late for shares that the strategy bought just before', () => {
    const { open } = createBrowser(counts, more);
    const see = (time: string, own: number) => {
      const now = `2026-01-05T${time}-05:00`;
      const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
      return open(swing)(50, { ...holds(own, { own }), now, watchItem })[0]!;
    };
    // Called for what it leaves in memory: the strategy was there before the set time, without
    // shares. Its result isn't needed.
    see('15:54:00', 0);
    expect(see('15:57:00', 10).report?.isLate).toBe(true);
  });
});

// The columns are the first set time, the time of the edit, the new set time, a later moment, and
// the expected summary. In the second row 15:55 becomes 15:50 at 15:52, two minutes after the new
// time, and the exit still comes. In the last row it becomes 09:35 at 12:05, which is too long ago
// to be made up for that day.
it.each([
  ['from noon to a later time', '12:00', '12:05', '15:55', '15:55', '1'],
  ['to one that has just passed', '15:55', '15:52', '15:50', '15:52', '1'],
  ['to an earlier one after it has come', '12:00', '12:05', '11:00', '12:06', undefined],
  ['to the next morning', '15:55', '12:05', '09:35', '12:06', undefined],
])(
  'an exit at a set time comes when that is moved %s',
  (_, first, edited, moved, then, expected) => {
    const { open } = createBrowser('');
    // Both versions keep the key `flat` and differ in the time alone. `once()` shows as `1` or
    // `0`, so a run that wasn't for the set time can be told from one that was.
    const [before, after] = [first, moved].map((at) => ({
      ...swing,
      code: `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '${at}' }] } };
      exports.evaluate = (context, sdk) => ({ summary: sdk.schedule.once() ? '1' : '0' });`,
    }));
    // Builds a new engine on newly opened memory, as a reload would.
    const load = () => createEvaluationEngine(undefined, { memory: open().memory });
    let evaluate = load();
    const runAt = (time: string, fields: Partial<ClientStrategyDocument>) => {
      // One second past the minute, so that a moment at `12:00` lies just after a set time of
      // 12:00.
      const now = `2026-01-05T${time}:01-05:00`;
      const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
      const plans = planStrategies([{ id: 'one', status: 'active', symbols: ['AAPL'], ...fields }]);
      const [run] = evaluate({
        contexts: [makeContext(50, { ...holds(10), now, watchItem })],
        plans,
      });
      return run!.report?.result.summary;
    };
    // The old version runs up to the minute of the edit. If it was set for 12:00, its time has
    // come by then; if for 15:55, it hasn't.
    for (const time of ['11:59', '12:00', edited]) runAt(time, before!);
    // Here the new version runs at the same minute as the old one just did, so what differs comes
    // from the edit and not from the clock.
    const runs = [runAt(edited, after!), runAt(then, after!)];
    // `runAt` looks up `evaluate` at each call, so the last run uses the reloaded engine. An exit
    // that the edit doesn't call for mustn't come after a reload either.
    evaluate = load();
    // Takes the first summary there is. The text `0` counts as true for `Boolean`, so a run in
    // which `once()` was false would be found and fail the test.
    expect([...runs, runAt(then, after!)].find(Boolean)).toBe(expected);
  },
);

describe('of two set times', () => {
  const more = `exports.metadata = { schedule: { triggers: [{ key: 'half', at: '15:50' }, { key: 'rest', at: '15:55' }] } };`;
  /** Opens a window. The returned function returns the number of runs by a time in New York. */
  const createOpener = () => {
    // Windows from one opener share this browser, and so what they remember. Each test creates its
    // own opener and begins without any runs.
    const { open } = createBrowser(counts, more);
    return () => {
      const window = open(swing);
      return (time: string, symbol = 'AAPL') => {
        const now = `2026-01-${time}-05:00`;
        const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
        return window(50, { ...holds(10), now, watchItem, symbol })[0]?.report?.result.summary;
      };
    };
  };

  // Both windows see 15:49 on the 5th, then the second sees nothing until 15:56:30 of the given
  // day. By then the first has made both runs, and the second has to take over their count of 2.
  it.each(['05', '06'])('a window that sleeps until the %sth repeats none', (day) => {
    const open = createOpener();
    const [first, second] = [open(), open()];
    for (const window of [first, second]) window('05T15:49:00');
    const times = ['15:50:01', '15:50:02', '15:55:01', '15:55:02'].map((time) => `${day}T${time}`);
    expect(times.map((time) => first(time))).toEqual(['1', '1', '2', '2']);
    // Two moments, because times that are due together run one by one: a repeated second run would
    // show only at the next moment.
    const later = [`${day}T15:56:30`, `${day}T15:56:31`];
    expect(later.map((time) => second(time))).toEqual(['2', '2']);
  });

  it('a reload repeats none, if both came late', () => {
    const open = createOpener();
    const first = open();
    // Both 15:50 and 15:55 pass between the first two moments. The run at 15:57:01 makes up for
    // one and the run at 15:57:02 for the other.
    const times = ['05T15:49:00', '05T15:57:01', '05T15:57:02'];
    expect(times.map((time) => first(time))).toEqual([undefined, '1', '2']);
    const second = open();
    expect([second('05T15:57:10'), second('05T15:57:11')]).toEqual(['2', '2']);
  });

  it('the second comes, although the strategy stood still for a moment after the first', () => {
    const see = createOpener()();
    // The second moment is one of another symbol, in which the strategy has no run to show. Going
    // back to AAPL must not start the run of 15:50 again.
    expect([see('05T15:50:01'), see('05T15:50:05', 'MSFT')]).toEqual(['1', undefined]);
    const times = ['05T15:50:10', '05T15:51:00', '05T15:55:01'];
    expect(times.map((time) => see(time))).toEqual(['1', '1', '2']);
  });
});

test('a set time that passes during a pause isn’t made up for, also after a reload', () => {
  const { open } = createBrowser(
    counts,
    `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '10:00' }] } };`,
  );
  const at = (time: string) => {
    const now = `2026-01-05T${time}-05:00`;
    return {
      ...holds(10),
      now,
      watchItem: { lastPrice: 100, lastUpdate: now, status: 'streaming' },
    };
  };
  // The strategy is seen active at 09:50 and paused at 09:55, so 10:00 falls into the pause. Each
  // step opens a new window, so the last one knows of the pause from memory alone.
  open(swing)(50, at('09:50:00'));
  open({ ...swing, status: 'paused' })(50, at('09:55:00'));
  const [run] = open(swing)(50, at('14:00:00'));
  expect(run!.report).toBeNull();
});

describe('each set time counts for itself', () => {
  interface Changes {
    /**
     * Stays in force for the moments that follow. A pause, missing prices or another account has
     * to be given anew at each moment.
     */
    triggers?: object[];
    isReloaded?: boolean;
    isPaused?: boolean;
    /** Whether the prices are missing. */
    isBlind?: boolean;
    account?: { broker: string };
  }
  /** Day and time in New York, and what is to be seen then. */
  type Moment = [at: string, seen: string, changes?: Changes];

  const flat = { key: 'flat', at: '15:55' };
  const buyAndFlat = [{ key: 'buy', at: '09:35' }, flat];
  // Names the time that started the run, so that the summary tells which of several set times it
  // was for.
  const runs = 'return { summary: context.schedule.currentTrigger.at };';
  const ib = { broker: 'ib' };

  /** Returns the set time of the last run at each moment, and those that were missed. */
  function play(moments: Moment[], first: object[], body: string): string[] {
    const browser = createBrowser('');
    let triggers = first;
    // The engine reads the clock through a function. Setting this variable at each moment
    // therefore moves the time of an engine that is already loaded.
    let clock = 0;
    const load = () => {
      const { memory } = browser.open();
      return { memory, evaluate: createEvaluationEngine(() => clock, { memory }) };
    };
    let page = load();
    return moments.map(([at, _, changes = {}]) => {
      const { isReloaded, isPaused, isBlind, account } = changes;
      triggers = changes.triggers ?? triggers;
      if (isReloaded) page = load();
      const now = `2026-01-${at}-05:00`;
      clock = Date.parse(now);
      // The triggers are written into the code, so changing them is an edit of the strategy's
      // code, while its id stays the same.
      const code = `exports.metadata = { schedule: ${JSON.stringify({ triggers })} };
        exports.evaluate = (context, sdk) => { ${body} };`;
      const status = isPaused ? 'paused' : 'active';
      const strategy: ClientStrategyDocument = {
        ...swing,
        id: 'one',
        status,
        symbols: ['AAPL'],
        code,
      };
      const context = makeContext(50, {
        ...holds(10, { account }),
        now,
        watchItem: { lastPrice: 100, lastUpdate: now, status: 'streaming' },
        ...(isBlind && { missingBars: { '1 min': { text: 'Refused.' } } }),
      });
      const [run] = page.evaluate({ contexts: [context], plans: planStrategies([strategy]) });
      // Answers that the strategy needn't wait for its other account. This evaluation is already
      // done, so the answer can show from the next moment on.
      if (run?.waitsFor?.code === 'HELD_ELSEWHERE') page.memory.leaveOtherAccounts('one');
      const missed = run?.passedTimes.filter(({ isMissed }) => isMissed) ?? [];
      const seen = [run?.report?.result.summary, ...missed.map((one) => `missed ${one.at}`)];
      // Empty parts are dropped. `09:35, missed 15:55` means that the last run was for 09:35 and
      // that 15:55 went by without one; an empty text means neither.
      return seen.filter(Boolean).join(', ');
    });
  }

  // Rows without triggers or a body use `buyAndFlat` and `runs`. As the last report stays visible,
  // `09:35` at noon is no new run. A window of 23,400 seconds from 09:35 lasts until 16:05, so it
  // still covers 15:55, yet `flat` gets its own run. Where the body counts its runs, a repetition
  // would show as `run 2`.
  it.each<[string, Moment[], object[]?, string?]>([
    [
      'and is missed, whatever another one does',
      [
        ['05T15:50:00', ''],
        ['06T09:40:00', '09:35, missed 15:55', { isReloaded: true }],
        ['06T15:54:00', '09:35, missed 15:55'],
        ['06T15:55:01', '15:55'],
        ['06T15:55:02', '15:55'],
      ],
    ],
    [
      'beside one with the same key',
      [
        ['05T11:59:00', ''],
        ['05T12:00:01', '12:00'],
        ['05T15:54:00', '12:00'],
        ['05T15:56:00', '15:55'],
      ],
      [
        { key: 'check', at: '12:00' },
        { key: 'check', at: '15:55' },
      ],
      `if (sdk.schedule.once()) ${runs}`,
    ],
    [
      'in the window of another one',
      [
        ['05T09:35:01', '09:35'],
        ['05T12:00:00', '09:35'],
        ['05T15:55:01', '15:55'],
      ],
      [{ key: 'buy', at: '09:35', windowSeconds: 23_400 }, flat],
    ],
    [
      'once a day, however long its window',
      [
        ['05T15:55:01', 'run 1'],
        ['05T15:55:02', 'run 1'],
        ['06T09:30:00', 'run 1'],
      ],
      [{ ...flat, windowSeconds: 86_400 }],
      `return { summary: 'run ' + (sdk.state.runs = (sdk.state.runs ?? 0) + 1) };`,
    ],
    [
      'once, even if an edit writes it in another way',
      [
        ['05T15:54:00', ''],
        ['05T15:55:01', 'run 1'],
        ['05T15:56:00', '', { triggers: [{ key: 'flat', at: '15:55:00' }] }],
      ],
      [flat],
      `return { summary: 'run ' + (sdk.state.runs = (sdk.state.runs ?? 0) + 1) };`,
    ],
    [
      'once, even if an edit adds one at the same time before it',
      [
        ['05T15:54:00', ''],
        ['05T15:55:01', 'run 1'],
        ['05T15:56:00', '', { triggers: [{ key: 'log', at: '15:55' }, flat] }],
      ],
      [flat],
      `return { summary: 'run ' + (sdk.state.runs = (sdk.state.runs ?? 0) + 1) };`,
    ],
    [
      'unless another one has marked it as done',
      [
        ['05T09:35:01', '09:35'],
        ['05T15:55:01', '09:35'],
        ['06T09:34:00', '09:35'],
      ],
      buyAndFlat,
      `sdk.schedule.mark('flat'); ${runs}`,
    ],
    [
      'until its code has run without an error',
      [
        ['05T15:55:01', 'Strategy evaluation failed.'],
        ['05T15:55:05', 'Strategy evaluation failed.'],
        ['05T15:55:20', '15:55'],
      ],
      [flat],
      `if (context.schedule.currentTimeEt < '15:55:10') throw new Error(); ${runs}`,
    ],
    [
      'and is missed if its code has failed until the close',
      [
        ['05T15:55:01', 'Strategy evaluation failed.'],
        ['05T15:58:00', 'Strategy evaluation failed.', { isReloaded: true }],
        ['06T09:30:00', 'missed 15:55', { isReloaded: true }],
      ],
      [flat],
      'throw new Error();',
    ],
    [
      'also under another name',
      [
        ['05T15:39:00', ''],
        ['05T15:40:01', '', { isBlind: true }],
        ['05T15:55:00', '', { isBlind: true, triggers: [{ key: 'out', at: '15:40' }] }],
        ['05T15:56:00', '15:40'],
      ],
      [{ key: 'flat', at: '15:40' }],
    ],
    [
      'also if the strategy is paused while it waits',
      [
        ['05T15:54:00', ''],
        ['05T15:55:01', '', { isBlind: true }],
        ['05T15:56:00', '', { isPaused: true }],
        ['05T15:57:00', '', { isPaused: true, isReloaded: true }],
        ['05T15:58:00', '15:55', { isReloaded: true }],
      ],
    ],
    [
      'in each account',
      [
        ['05T15:50:00', ''],
        ['05T15:51:00', '', { account: ib }],
        ['05T15:55:01', '15:55', { account: ib }],
        ['06T09:30:00', '15:55', { account: ib }],
        ['06T09:31:00', '15:55, missed 15:55'],
      ],
    ],
    [
      'but not in an account that is opened after it',
      [
        ['05T15:50:00', ''],
        ['05T15:55:01', '15:55:01'],
        ['05T15:58:00', '15:55:01'],
        ['05T15:58:01', '15:55:01', { account: ib }],
        ['05T15:58:02', '15:55:01', { account: ib }],
      ],
      [flat],
      'return { summary: context.schedule.currentTimeEt };',
    ],
  ])('%s', (_, moments, triggers = buyAndFlat, body = runs) => {
    expect(play(moments, triggers, body)).toEqual(moments.map(([, seen]) => seen));
  });
});

test('a set time isn’t repeated while the account’s orders aren’t known', () => {
  const { open } = createBrowser(
    counts,
    `exports.metadata = { schedule: { triggers: [{ key: 'buy', at: '10:00' }] } };`,
  );
  const window = open(swing);
  const see = (second: number) => {
    const now = `2026-01-05T10:00:0${second}-05:00`;
    // `openOrders` has to come after the spread, or the orders of `holds` would replace it.
    return window(50, { ...holds(0), openOrders: undefined, now })[0]!.report?.result.summary;
  };
  expect([see(1), see(2)]).toEqual(['1', '1']);
});
