/*
 * Checks what a strategy remembers from bar to bar, and across reloads, windows, days, edits and
 * accounts. Each browser has its own storage; a window opened in it stands for a page, and opening
 * another for a reload or a second tab. The calls give a window the number of bars and the state
 * of the account, and their order is part of the test. Many strategies only count their runs: a
 * higher number is a run that went on from memory, the same number means no new run, and `1` is a
 * fresh start.
 */
import { describe, expect, it, test } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyContextInput } from '../context/context-input';
import { counts, createBrowser, holds, swing } from '../fixtures/browser-windows';
import { onNextDay } from '../fixtures/make-context';
import { buildStrategyOrder } from '../orders/build-order';

const atPrices = `exports.metadata = { evaluationCadence: 'tick' };`;
/**
 * Undefined stands for orders that aren't loaded. Other tests set `strategyShares` to null for
 * shares whose owner can't be told.
 */
const withoutOrders = { openOrders: undefined, strategyShares: undefined };

test('a strategy goes on after a reload, and counts the bar of the reload once', () => {
  const { openWindow } = createBrowser(counts);
  const first = openWindow();
  expect([first(50), first(51)]).toEqual(['1', '2']);
  const second = openWindow();
  // Bar 51 was counted by the first window, so the second shows `2` again and counts on at 52.
  expect([second(51), second(52)]).toEqual(['2', '3']);
  // A history may lack the newest bar.
  const third = openWindow();
  // The last bar that ran is 52. A history that ends at 51 must neither run nor count; after it,
  // 52 is still known as done, and 53 gives `4`.
  expect([third(51), third(52), third(53)]).toEqual(['', '3', '4']);
});

describe('what has run on a bar', () => {
  const at = (position: number, lastPrice = 100) => ({
    ...holds(position),
    watchItem: { lastPrice, status: 'streaming' },
  });
  /** Buys 20, and later sells what it has bought, not what the user had before. */
  const buys = `
    const held = context.position?.position ?? 0;
    if (sdk.state.before === undefined) {
      sdk.state.before = held;
      return sdk.actions.signal('long', 'Buys.', { orderPayload: { side: 'buy', quantity: 20 } });
    }
    const orderPayload = { side: 'sell', quantity: held - sdk.state.before };
    return sdk.actions.signal('exit', 'Sells.', { orderPayload });`;
  const live = { definition: { executionMode: 'live' } } as const;
  const manual = { definition: { executionMode: 'manual' } } as const;
  // Turns an evaluation into the order it leads to, so that the tests compare side and quantity
  // instead of texts.
  const order = ([run]: ClientStrategyEvaluation[]) => run && buildStrategyOrder(run, 'key').intent;

  // The edited code does the same as the original but is another text. Thus the second row shows
  // that notes and the bar that has run outlast a change of code while shares are held.
  it.each<[string, Partial<ClientStrategyDocument>]>([
    ['a reload', {}],
    ['an edit', { code: `exports.evaluate = (context, sdk) => { ${buys} };` }],
  ])('has run, also after %s', (_, changes) => {
    const { open } = createBrowser(buys);
    expect(order(open(live)(50, at(0)))).toMatchObject({ side: 'buy', quantity: 20 });
    const later = open({ ...live, ...changes });
    // Bar 50 has run, so this must do nothing. The sale at 51 is 20 − 0 = 20, as the strategy
    // noted 0 shares before it bought. Had the note been lost, it would take the 20 for the user's
    // and buy again.
    later(50, at(20));
    expect(order(later(51, at(20)))).toMatchObject({ side: 'sell', quantity: 20 });
  });

  it.each([
    ['on a bar', ''],
    ['at a price', atPrices],
  ])('has run %s for a window that sees it only when the approved order has filled', (_, more) => {
    const notes = 'const { length } = context.bars; sdk.state.seen = length;';
    // Up to 49 bars the code only notes their number, so both windows can run once before there is
    // anything to buy.
    const { open } = createBrowser(`${notes} if (length > 49) { ${buys} }`, more);
    const [first, hidden] = [open(manual), open(manual)];
    for (const window of [first, hidden]) window(49, at(0));
    expect(order(first(50, at(0)))).toMatchObject({ side: 'buy', quantity: 20 });
    // This window sees bar 50 when the 20 shares are already there. If it ran the code anew, it
    // would note 20 as the shares held before, and later have nothing to sell.
    hidden(50, at(20));
    expect(order(hidden(51, at(20)))).toMatchObject({ side: 'sell', quantity: 20 });
  });

  // Three pages in turn see the same bar without shares, so the order of the first may never have
  // been sent. It is offered again each time: after 30 seconds as still in time, after four hours
  // as late.
  it('still has its order, if the page ended before that was sent, but enters only at once', () => {
    const { open } = createBrowser(buys);
    const start = (time: string) => {
      const [run] = open(live)(50, { ...at(0), now: `2026-01-05T${time}-05:00` });
      expect(order([run!])).toMatchObject({ side: 'buy', quantity: 20 });
      return run!.report;
    };
    start('10:04:00');
    expect(start('10:04:30')).toMatchObject({ asksOnce: true, isLate: false });
    expect(start('14:00:00')).toMatchObject({ asksOnce: true, isLate: true });
  });

  it('isn’t repeated by a strategy that remembers nothing', () => {
    const { openWindow } = createBrowser('return { summary: String(context.price) };');
    expect(openWindow()(50, at(0, 101))).toBe('101');
    // The price is now 99, but the bar has run: the summary of 101 comes from the saved report,
    // although the code keeps no state.
    expect(openWindow()(50, at(0, 99))).toBe('101');
  });
});

test('what was deleted stays forgotten, also after a reload', () => {
  const { openWindow } = createBrowser(`
    const { bought } = sdk.state;
    if (context.bars.length === 50) sdk.state.bought = 5;
    else delete sdk.state.bought;
    return { summary: String(bought) };`);
  const first = openWindow();
  // The code reads `bought` before it changes it. So bar 51 still shows the 5 that bar 50 set, and
  // its deletion shows at 52.
  expect([first(50), first(51), first(52)]).toEqual(['undefined', '5', 'undefined']);
  expect(openWindow()(53)).toBe('undefined');
});

test('on a new day, only swing strategies that still exist go on', () => {
  const { openWindow, stored } = createBrowser(counts);
  openWindow({}, { ...swing, id: 'swing' }, { ...swing, id: 'deleted' })(50);
  expect(stored.size).toBe(3);
  // One that follows the selection doesn't run before there is one.
  expect(openWindow({}, { ...swing, id: 'swing', symbols: [] })(51, onNextDay(51))).toBe('1');
  // The deleted strategy's entry is gone. The one without a symbol keeps its own, though it didn't
  // run.
  expect(stored.size).toBe(2);
  // Both show 2 for different reasons: the first strategy began anew on this day and runs for the
  // second time, the other goes on from its run of the day before.
  expect(openWindow({}, { ...swing, id: 'swing' })(52, onNextDay(52))).toBe('2,2');
});

test('a strategy goes on the next day until its own shares are sold', () => {
  const window = createBrowser(counts).openWindow({ definition: { executionMode: 'live' } });
  const short = holds(-10, { own: -10 });
  expect([window(50, holds(0)), window(51, short)]).toEqual(['1', '2']);
  const loading = { ...holds(0), accountStatus: 'loading', ...onNextDay(52) } as const;
  const ofUnknownOwners = { ...short, strategyShares: null, ...onNextDay(52) };
  // Neither moment tells that the strategy's own shares are gone: one is of an account that is
  // still loading, the other doesn't say whose the shares are. So it waits and keeps its count,
  // which goes on with `3`.
  expect([window(52, loading), window(52, ofUnknownOwners)]).toEqual(['', '']);
  expect(window(52, { ...short, ...onNextDay(52) })).toBe('3');
  // The 30 shares aren't its own, and its short position is gone. With nothing left to look after
  // on a new day, the count begins again.
  expect(window(53, { ...holds(30), ...onNextDay(53) })).toBe('1');
});

test('a strategy that enters once a day doesn’t again when a stop-loss has sold shares of two days', () => {
  const window = createBrowser(`
    const today = context.nowEt.slice(0, 10);
    if (sdk.state.asked === today) return { summary: 'waits' };
    sdk.state.asked = today;
    return sdk.actions.signal('long', 'buys');`).openWindow({
    definition: { executionMode: 'live' },
  });
  const own = (shares: number) => holds(shares, { own: shares });
  expect([window(50, own(0)), window(51, own(10))]).toEqual(['buys', 'waits']);
  // On the new day the strategy asks once, and its shares go from 10 to 20. When they fall to 0,
  // `asked` has to survive: a fresh state would make it buy a second time that day.
  const nextDay = [10, 20, 0].map((shares, index) =>
    window(52 + index, { ...own(shares), ...onNextDay(52 + index) }),
  );
  expect(nextDay).toEqual(['buys', 'waits', 'waits']);
});

test('shares that were bought as the page ended are looked after the next day', () => {
  const { openWindow } = createBrowser(`
    const count = (sdk.state.count ?? 0) + 1;
    sdk.state.count = count;
    return sdk.actions.signal('long', String(count));`);
  const strategy = { definition: { executionMode: 'live' } } as const;
  // The run asks to buy and the page ends with 0 shares on record. `isEntering` covers this case,
  // so the strategy may own shares although no holding says so.
  openWindow(strategy)(50, holds(0));
  const window = openWindow(strategy);
  const failed = { ...holds(0), accountStatus: 'failed', ...onNextDay(52) } as const;
  // The unreadable account must not end the state. Once the 10 shares show up as its own, the
  // count goes on with `2`.
  expect([window(52, failed), window(52, { ...holds(10, { own: 10 }), ...onNextDay(52) })]).toEqual(
    ['', '2'],
  );
});

// With 10 shares at first, the strategy had only noted a sale, so it runs on the new day and the
// note of that day makes it wait afterwards. With none, it had asked to buy: it stands still until
// the orders are known, which is at the third moment.
test.each([
  ['what a day notes outlasts it', 10, ['sells half', 'waits', 'waits']],
  ['a strategy waits after an entry', 0, ['', '', 'sells half']],
])('while the orders are unknown, %s', (_, held, outcomes) => {
  const { openWindow } = createBrowser(`
    if (!context.position) return sdk.actions.signal('long', 'buys');
    const isFirst = sdk.state.soldOn !== context.schedule.dateEt;
    sdk.state.soldOn = context.schedule.dateEt;
    return { summary: isFirst ? 'sells half' : 'waits' };`);
  const strategy = { definition: { executionMode: 'live' } } as const;
  openWindow(strategy)(50, holds(held));
  const window = openWindow(strategy);
  const moments = [
    { ...holds(10), ...withoutOrders },
    { ...holds(10), ...withoutOrders },
    holds(5),
  ];
  expect(
    moments.map((moment, index) => window(52 + index, { ...moment, ...onNextDay(52 + index) })),
  ).toEqual(outcomes);
});

test('a held position is remembered while a full storage hides its strategy from a new page', () => {
  const { open, openWindow } = createBrowser(counts);
  openWindow(swing)(50, holds(10));
  const memory = open().memory;
  const [nextDay, muchLater] = ['2026-01-06', '2026-03-01'];
  // The empty list names no strategy, as if all had been deleted. The held position is kept on the
  // next day nevertheless, but no longer on the date in March, after which the count starts at
  // `1`.
  memory.startNewDay(nextDay, []);
  expect(openWindow(swing)(51, { ...holds(10), ...onNextDay(51) })).toBe('2');
  memory.startNewDay(muchLater, []);
  expect(openWindow(swing)(52, holds(10))).toBe('1');
});

test('open windows share what a strategy remembers', () => {
  const run = (executionMode: 'live' | 'manual', more = '') => {
    const { openWindow } = createBrowser(counts, more);
    const [first, second] = [1, 2].map(() => openWindow({ definition: { executionMode } }));
    // The calls run from left to right. The second window finds bar 50 done, sleeps through 51 and
    // 52, and must count on from the first window's 3.
    return [first!(50), second!(50), first!(51), first!(52), second!(53)];
  };
  expect(run('live', atPrices)).toEqual(['1', '1', '2', '3', '4']);
  expect(run('manual')).toEqual(['1', '1', '2', '3', '4']);
  expect(run('manual', atPrices)).toEqual(['1', '1', '2', '3', '4']);
});

// `seen.size` is read before the present bar is added, so it grows from 0 to 2. `keepSafe` leaves
// the set out of storage. `JSON.stringify` would write it as `{}`, which a new page couldn't
// spread into a set again.
test('what JSON can’t hold lasts as long as the page', () => {
  const { openWindow } = createBrowser(`
    const seen = sdk.state.get('seen') ?? new Set();
    sdk.state.set('seen', new Set([...seen, context.barTime]));
    sdk.state.set('last', context.barTime);
    return { summary: seen.size + typeof sdk.state.all().last };`);
  const first = openWindow();
  expect([first(50), first(51), first(52)]).toEqual(['0string', '1string', '2string']);
  expect(openWindow()(53)).toBe('0string');
});

describe('an edited strategy', () => {
  /** Returns what the strategy remembers after the edit. */
  function edit(changes: Partial<ClientStrategyDocument>, held: Partial<StrategyContextInput>) {
    const { open, openWindow, code } = createBrowser(counts);
    openWindow(swing)(50, held);
    // The browser's own code comes before the changes, so a new name or picture leaves the code as
    // it was, and `newCode` replaces it.
    const [run] = open({ ...swing, code, ...changes })(51, held);
    return [run!.report?.result.summary, run!.newRules !== null];
  }
  const newCode = { code: `exports.evaluate = (context, sdk) => { ${counts} };` };

  it.each<[string, Partial<ClientStrategyDocument>, Partial<StrategyContextInput>, unknown[]]>([
    ['a name or picture changes nothing', { name: 'New', version: 2 }, holds(0), ['2', false]],
    ['new code begins anew', newCode, holds(0), ['1', false]],
    ['new code takes over shares that are held', newCode, holds(10), ['2', true]],
    ['and an entry that is still open', newCode, holds(0, { entry: true }), ['2', true]],
  ])('%s', (_, changes, held, expected) => {
    expect(edit(changes, held)).toEqual(expected);
  });

  // The edit comes on the bar that has already run. Without shares the new code may run there at
  // once; with 10, the old code may have traded on this bar, and a second run could do so again.
  it.each([
    ['runs again on the bar', 0, '1'],
    ['doesn’t, if it may have traded there', 10, undefined],
  ])('%s', (_, held, expected) => {
    const { open } = createBrowser(counts);
    open(swing)(50, holds(held));
    const [run] = open({ ...swing, ...newCode })(50, holds(held));
    expect(run!.report?.result.summary).toBe(expected);
  });

  it('keeps what it noted when the shares are sold', () => {
    const { openWindow } = createBrowser(counts);
    openWindow(swing)(50, holds(10));
    const window = openWindow({ ...swing, ...newCode });
    // After the edit the state was taken over with the shares. Their sale at 52 doesn't make the
    // strategy begin anew with its new code: the count goes on to 4.
    expect([window(51, holds(10)), window(52, holds(0)), window(53, holds(0))]).toEqual([
      '2',
      '3',
      '4',
    ]);
  });
});

describe('in another account', () => {
  const other = { account: { broker: 'ib' } };
  const play = (moments: Partial<StrategyContextInput>[]) => {
    const window = createBrowser(counts).open(swing);
    // Each moment has one bar more than the last, so a run is due at each, and a standstill comes
    // from the accounts.
    return moments.map((moment, index) => {
      const [run] = window(50 + index, moment) as [ClientStrategyEvaluation];
      return run.waitsFor?.code ?? run.report?.result.summary;
    });
  };

  it('a strategy waits while it has shares to look after, and then goes on', () => {
    // At the third moment the other account holds 10 shares, but none is marked as the strategy's
    // own, so it still waits for its first account.
    expect(play([holds(10), holds(0, other), holds(10, other), holds(10)])).toEqual([
      '1',
      'HELD_ELSEWHERE',
      'HELD_ELSEWHERE',
      '2',
    ]);
  });

  it('a strategy without shares runs with a state of its own', () => {
    // The two accounts count separately: the other one reaches 2, is waited for while it holds
    // shares, and goes on with 3.
    expect(play([holds(0), holds(0, other), holds(10, other), holds(0), holds(10, other)])).toEqual(
      ['1', '1', '2', 'HELD_ELSEWHERE', '3'],
    );
  });

  it('a strategy looks after its own shares there, although it has others elsewhere', () => {
    expect(play([holds(10), holds(5, { ...other, own: 5 })])).toEqual(['1', '1']);
  });

  it('a strategy trades there if the user doesn’t want to wait, and comes back to its shares', () => {
    const window = createBrowser(counts).open(swing);
    const seeAt = (bars: number, moment: Partial<StrategyContextInput>) => {
      const [run] = window(bars, moment) as [ClientStrategyEvaluation];
      return run.waitsFor?.code ?? run.report?.result.summary;
    };
    expect([seeAt(50, holds(10)), seeAt(51, holds(0, other))]).toEqual(['1', 'HELD_ELSEWHERE']);
    // The other account then runs with a count of its own, from `1`. Returning to the first one
    // continues its count with `2` and ends the permission, so the strategy waits again at 54.
    window.memory.leaveOtherAccounts('one');
    expect([seeAt(52, holds(0, other)), seeAt(53, holds(10))]).toEqual(['1', '2']);
    expect(seeAt(54, holds(0, other))).toBe('HELD_ELSEWHERE');
  });

  it('shares of a simulation that was reset are gone', () => {
    const simulation = (accountKey: string) => ({ account: { broker: 'simulation', accountKey } });
    // The key tells the two simulations apart. As the first is gone after a reset, its 10 shares
    // don't hold the strategy up.
    expect(play([holds(10, simulation('a')), holds(0, simulation('b'))])).toEqual(['1', '1']);
  });
});

describe('without an account', () => {
  const unknown = { accountStatus: 'failed', portfolioSnapshot: null } as const;
  const moments = {
    loading: { ...unknown, accountStatus: 'loading' },
    unreadable: unknown,
    'no broker': { ...unknown, accountStatus: 'none' },
    'holds 10': holds(10),
    'held 10': { ...holds(10), accountStatus: 'failed' },
    'holds 0': holds(0),
    'held 0': { ...holds(0), accountStatus: 'failed' },
    'holds 10 of unknown owners': { ...holds(10), strategyShares: null },
    'holds its 10': holds(10, { own: 10 }),
    'holds 10 before the orders load': { ...holds(10), ...withoutOrders },
  } satisfies Record<string, Partial<StrategyContextInput>>;

  /** Each moment has the number of minutes before it, and what the strategy does. */
  type Course = [bars: number, moment: keyof typeof moments, outcome: string][];

  // A moment repeated on the same bar shows whether a wait used that bar up: in the first row bar
  // 50 still runs as soon as the account can be read. In the second, a strategy that follows
  // prices goes on with the 10 shares it knows, but a known position of 0 isn't enough for it.
  it.each<[string, string, Course]>([
    [
      'a strategy waits for it, and then runs on the present bar',
      '',
      [
        [50, 'loading', 'ACCOUNT_LOADING'],
        [50, 'unreadable', 'ACCOUNT_UNREADABLE'],
        [50, 'holds 10', '10'],
        [51, 'held 10', 'ACCOUNT_UNREADABLE'],
        [51, 'holds 0', '0'],
      ],
    ],
    [
      'one that follows prices goes on with the position that it knows, unless that is none',
      atPrices,
      [
        [50, 'holds 10', '10'],
        [51, 'held 10', '10'],
        [51, 'holds 10 of unknown owners', 'STRATEGY_SHARES_UNREADABLE'],
        [52, 'holds 0', '0'],
        [53, 'held 0', 'ACCOUNT_UNREADABLE'],
      ],
    ],
    [
      'one that has bought shares waits until it is known which are its own',
      '',
      [
        [50, 'holds its 10', '10'],
        [51, 'holds 10 before the orders load', 'STRATEGY_SHARES_UNREADABLE'],
        [51, 'holds its 10', '10'],
      ],
    ],
    [
      'a strategy runs if there is no broker, and again on the bar once there is one',
      '',
      [
        [50, 'no broker', '0'],
        [50, 'loading', 'ACCOUNT_LOADING'],
        [50, 'holds 10', '10'],
      ],
    ],
  ])('%s', (_, more, course) => {
    const body = 'return { summary: String(context.position?.position ?? 0) };';
    const window = createBrowser(body, more).open(swing);
    const outcomes = course.map(([bars, moment]) => {
      const [{ report, waitsFor }] = window(bars, moments[moment]) as [ClientStrategyEvaluation];
      return waitsFor?.code ?? (report?.isLate ? 'late' : report?.result.summary);
    });
    expect(outcomes).toEqual(course.map(([, , outcome]) => outcome));
  });

  it('after an absence, a further entry waits until it is read again, and an exit doesn’t', () => {
    const { openWindow } = createBrowser(
      `const [signal, side] = context.bars.length === 52 ? ['exit', 'sell'] : ['long', 'buy'];
      sdk.state.count = (sdk.state.count ?? 0) + 1;
      const orderPayload = { side, quantity: 1 };
      return sdk.actions.signal(signal, side + ' ' + sdk.state.count, { orderPayload });`,
      atPrices,
    );
    const window = openWindow(swing);
    const outdated = { ...holds(10), accountStatus: 'outdated' } as const;
    // The account is out of date from bar 51 on. The further purchase there is held back, so the
    // earlier report stays, and its run leaves no trace in the count: the sale at 52 is number 2.
    expect([window(50, holds(10)), window(51, outdated), window(52, outdated)]).toEqual([
      'buy 1',
      'buy 1',
      'sell 2',
    ]);
    // On the same bar 53, the purchase comes as soon as the account has been read again.
    expect([window(53, outdated), window(53, holds(10))]).toEqual(['sell 2', 'buy 3']);
    // It sends no orders.
    const alerts = openWindow({ id: 'strategy:alerts', definition: { executionMode: 'alert' } });
    expect([alerts(50, holds(10)), alerts(51, outdated)]).toEqual(['buy 1', 'buy 2']);
  });
});
