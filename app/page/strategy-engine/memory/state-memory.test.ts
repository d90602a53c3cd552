import { describe, expect, it, onTestFinished, test, vi } from 'vitest';
import type { BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyContextInput } from '../context/context-input';
import { createEvaluationEngine } from '../evaluation/engine';
import { makeContext, onNextDay } from '../fixtures/make-context';
import { buildStrategyOrder } from '../orders/build-order';
import { planStrategies } from '../plan-strategies';
import { createStateMemory, type StateStorage } from './state-memory';

/** What the account holds, in the words of a test. */
const holds = (
  position: number,
  { averageCost = 100, account = { broker: 'alpaca' }, entry = false } = {},
): Partial<StrategyContextInput> => ({
  position: position ? ({ symbol: 'AAPL', position, averageCost } as BrokerPosition) : null,
  portfolioSnapshot: { tradingMode: 'paper', ...account } as never,
  openOrders: entry
    ? [{ role: 'parent', orderRef: 'strategy:one:x', action: 'BUY' } as BrokerOrder]
    : [],
});

/** A browser whose windows run strategies with this code. */
function createBrowser(body: string, more = '') {
  const stored = new Map<string, string>();
  const followers = new Set<(key: string) => void>();
  const storage: StateStorage = {
    list: () => [...stored.keys()],
    read: (key) => stored.get(key) ?? null,
    write(key, text) {
      stored.set(key, text);
      followers.forEach((onChange) => onChange(key));
    },
    follow(onChange) {
      followers.add(onChange);
      return () => followers.delete(onChange);
    },
    remove: (key) => void stored.delete(key),
  };
  const code = `exports.evaluate = (context, sdk) => { ${body} }; ${more}`;
  /** Returns a function that evaluates the strategies, and returns their evaluations. */
  const open = (...strategies: Partial<ClientStrategyDocument>[]) => {
    const memory = createStateMemory(storage);
    const evaluate = createEvaluationEngine(undefined, { memory });
    const plans = planStrategies(
      (strategies.length > 0 ? strategies : [{}]).map((fields): ClientStrategyDocument => ({
        id: 'one',
        status: 'active',
        symbols: ['AAPL'],
        code,
        ...fields,
      })),
    );
    const run = (bars: number, changes?: Partial<StrategyContextInput>) =>
      evaluate({ contexts: [makeContext(bars, changes)], plans });
    return Object.assign(run, { memory });
  };
  const openWindow = (...strategies: Partial<ClientStrategyDocument>[]) => {
    const evaluate = open(...strategies);
    return (...moment: Parameters<typeof evaluate>): string =>
      evaluate(...moment)
        .map(({ report }) => report?.result.summary)
        .join();
  };
  return { open, openWindow, stored, code };
}

const counts = `
  sdk.state.set('bars', (sdk.state.get('bars') || 0) + 1);
  return { summary: String(sdk.state.get('bars')) };`;
const atPrices = `exports.metadata = { evaluationCadence: 'tick' };`;
const swing = { horizon: 'swing', definition: { executionMode: 'live' } } as const;

test('a strategy goes on after a reload, and counts the bar of the reload once', () => {
  const { openWindow } = createBrowser(counts);
  const first = openWindow();
  expect([first(50), first(51)]).toEqual(['1', '2']);
  const second = openWindow();
  expect([second(51), second(52)]).toEqual(['2', '3']);
  // A history may lack the newest bar.
  const third = openWindow();
  expect([third(51), third(52), third(53)]).toEqual(['', '3', '4']);
});

describe('what has run on a bar', () => {
  const at = (position: number, lastPrice = 100) => ({
    ...holds(position),
    watchItem: { lastPrice },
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
  const order = ([run]: ClientStrategyEvaluation[]) =>
    run && buildStrategyOrder(run, 'key')?.intent;

  it.each<[string, Partial<ClientStrategyDocument>]>([
    ['a reload', {}],
    ['an edit', { code: `exports.evaluate = (context, sdk) => { ${buys} };` }],
  ])('has run, also after %s', (_, changes) => {
    const { open } = createBrowser(buys);
    expect(order(open(live)(50, at(0)))).toMatchObject({ side: 'buy', quantity: 20 });
    const later = open({ ...live, ...changes });
    later(50, at(20));
    expect(order(later(51, at(20)))).toMatchObject({ side: 'sell', quantity: 20 });
  });

  it.each([
    ['on a bar', ''],
    ['at a price', atPrices],
  ])('has run %s for a window that sees it only when the approved order has filled', (_, more) => {
    const notes = 'const { length } = context.bars; sdk.state.seen = length;';
    const { open } = createBrowser(`${notes} if (length > 49) { ${buys} }`, more);
    const [first, hidden] = [open(manual), open(manual)];
    for (const window of [first, hidden]) window(49, at(0));
    expect(order(first(50, at(0)))).toMatchObject({ side: 'buy', quantity: 20 });
    hidden(50, at(20));
    expect(order(hidden(51, at(20)))).toMatchObject({ side: 'sell', quantity: 20 });
  });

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
  expect([first(50), first(51), first(52)]).toEqual(['undefined', '5', 'undefined']);
  expect(openWindow()(53)).toBe('undefined');
});

test('on a new day, only swing strategies that still exist go on', () => {
  const { openWindow, stored } = createBrowser(counts);
  openWindow({}, { ...swing, id: 'swing' }, { ...swing, id: 'deleted' })(50);
  expect(stored.size).toBe(3);
  // One that follows the selection doesn't run before there is one.
  expect(openWindow({}, { ...swing, id: 'swing', symbols: [] })(51, onNextDay(51))).toBe('1');
  expect(stored.size).toBe(2);
  expect(openWindow({}, { ...swing, id: 'swing' })(52, onNextDay(52))).toBe('2,2');
});

test('a held position is remembered while a full storage hides its strategy from a new page', () => {
  const { open, openWindow } = createBrowser(counts);
  openWindow(swing)(50, holds(10));
  const memory = open().memory;
  const [nextDay, muchLater] = ['2026-01-06', '2026-03-01'];
  memory.startNewDay(nextDay, []);
  expect(openWindow(swing)(51, { ...holds(10), ...onNextDay(51) })).toBe('2');
  memory.startNewDay(muchLater, []);
  expect(openWindow(swing)(52, holds(10))).toBe('1');
});

test('open windows share what a strategy remembers', () => {
  const run = (executionMode: 'live' | 'manual', more = '') => {
    const { openWindow } = createBrowser(counts, more);
    const [first, second] = [1, 2].map(() => openWindow({ definition: { executionMode } }));
    return [first!(50), second!(50), first!(51), first!(52), second!(53)];
  };
  expect(run('live', atPrices)).toEqual(['1', '1', '2', '3', '4']);
  expect(run('manual')).toEqual(['1', '1', '2', '3', '4']);
  expect(run('manual', atPrices)).toEqual(['1', '1', '2', '3', '4']);
});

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

test('the state of an older version is read', () => {
  const { openWindow, stored } = createBrowser('');
  const saved = { day: '2026-01-05', state: { bought: 20 }, evaluationKey: 'x', before: {} };
  stored.set('one:AAPL:3:aut8ry:28y', JSON.stringify({ strategyId: 'one', ...saved }));
  const code = 'exports.evaluate = (c, sdk) => ({ summary: `${sdk.state.bought}` });';
  const window = openWindow({ ...swing, version: 3, code });
  expect([window(50, holds(20)), window(51, holds(20))]).toEqual(['20', '20']);
});

describe('an edited strategy', () => {
  /** Returns what the strategy remembers after the edit. */
  function edit(changes: Partial<ClientStrategyDocument>, held: Partial<StrategyContextInput>) {
    const { open, openWindow, code } = createBrowser(counts);
    openWindow(swing)(50, held);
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

  it.each([
    ['runs again on the bar', 0, '1'],
    ['doesn’t, if it may have traded there', 10, ''],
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
    return moments.map((moment, index) => {
      const [run] = window(50 + index, moment) as [ClientStrategyEvaluation];
      return run.waitsFor?.code ?? run.report?.result.summary;
    });
  };

  it('a strategy waits while it has shares to look after, and then goes on', () => {
    expect(play([holds(10), holds(0, other), holds(10, other), holds(10)])).toEqual([
      '1',
      'HELD_ELSEWHERE',
      'HELD_ELSEWHERE',
      '2',
    ]);
  });

  it('a strategy without shares runs with a state of its own', () => {
    expect(play([holds(0), holds(0, other), holds(10, other), holds(0), holds(10, other)])).toEqual(
      ['1', '1', '2', 'HELD_ELSEWHERE', '3'],
    );
  });

  it('a strategy trades there if the user doesn’t want to wait, and comes back to its shares', () => {
    const window = createBrowser(counts).open(swing);
    const seeAt = (bars: number, moment: Partial<StrategyContextInput>) => {
      const [run] = window(bars, moment) as [ClientStrategyEvaluation];
      return run.waitsFor?.code ?? run.report?.result.summary;
    };
    expect([seeAt(50, holds(10)), seeAt(51, holds(0, other))]).toEqual(['1', 'HELD_ELSEWHERE']);
    window.memory.leaveOtherAccounts('one');
    expect([seeAt(52, holds(0, other)), seeAt(53, holds(10))]).toEqual(['1', '2']);
    expect(seeAt(54, holds(0, other))).toBe('HELD_ELSEWHERE');
  });

  it('shares of a simulation that was reset are gone', () => {
    const simulation = (accountKey: string) => ({ account: { broker: 'simulation', accountKey } });
    expect(play([holds(10, simulation('a')), holds(0, simulation('b'))])).toEqual(['1', '1']);
  });
});

describe('a set time at which the app was closed', () => {
  const more = `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '15:55' }] } };`;
  /**
   * Reloads the page at each time in New York; `?`: without prices. Returns what the strategy has done
   * by then.
   */
  const play = (held: number[], ...times: string[]) => {
    const { open } = createBrowser(counts, more);
    return times.map((time, index) => {
      const now = `${time.slice(0, 19)}-05:00`;
      const missingBars = time.endsWith('?') && { missingBars: { '1 min': { text: 'Refused.' } } };
      const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
      const moment = { ...holds(held[index]!), now, watchItem, ...missingBars };
      const [{ report, lateRun }] = open(swing)(50, moment) as [ClientStrategyEvaluation];
      return [report?.result.summary, report?.isLate, lateRun?.isMissed].join();
    });
  };

  it.each<[string, number[], string[], string[]]>([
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
    ['isn’t repeated', [10, 10], ['05T15:55:05', '05T15:57:00'], ['1,false,', ',,']],
    ['was for other shares', [0, 10], ['05T15:50:00', '05T15:57:00'], [',,', ',,']],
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
});

it.each([
  ['from noon to a later time', '12:00', '12:05', '15:55', '15:55', '1'],
  ['to one that has just passed', '15:55', '15:52', '15:50', '15:52', '1'],
  ['to an earlier one after it has come', '12:00', '12:05', '11:00', '12:06', undefined],
  ['to the next morning', '15:55', '12:05', '09:35', '12:06', undefined],
])(
  'an exit at a set time comes when that is moved %s',
  (_, first, edited, moved, then, expected) => {
    const { open } = createBrowser('');
    const [before, after] = [first, moved].map((at) => ({
      ...swing,
      code: `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '${at}' }] } };
      exports.evaluate = (context, sdk) => ({ summary: sdk.schedule.once() ? '1' : '0' });`,
    }));
    const load = () => createEvaluationEngine(undefined, { memory: open().memory });
    let evaluate = load();
    const runAt = (time: string, fields: Partial<ClientStrategyDocument>) => {
      const now = `2026-01-05T${time}:01-05:00`;
      const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
      const plans = planStrategies([{ id: 'one', status: 'active', symbols: ['AAPL'], ...fields }]);
      const [run] = evaluate({
        contexts: [makeContext(50, { ...holds(10), now, watchItem })],
        plans,
      });
      return run!.report?.result.summary;
    };
    for (const time of ['11:59', '12:00', edited]) runAt(time, before!);
    const runs = [runAt(edited, after!), runAt(then, after!)];
    evaluate = load();
    expect([...runs, runAt(then, after!)].find(Boolean)).toBe(expected);
  },
);

test.each(['05', '06'])('a window that sleeps until the %sth repeats no set times', (day) => {
  const { open } = createBrowser(
    counts,
    `exports.metadata = { schedule: { triggers: [{ key: 'half', at: '15:50' }, { key: 'rest', at: '15:55' }] } };`,
  );
  const [first, second] = [open(swing), open(swing)].map((window) => (time: string) => {
    const now = `2026-01-${time}-05:00`;
    const watchItem = { lastPrice: 100, lastUpdate: now, status: 'streaming' };
    return window(50, { ...holds(10), now, watchItem })[0]!.report?.result.summary;
  });
  for (const window of [first!, second!]) window('05T15:49:00');
  const times = ['15:50:01', '15:50:02', '15:55:01', '15:55:02'].map((time) => `${day}T${time}`);
  expect(times.map(first!)).toEqual(['1', '1', '2', '2']);
  expect([`${day}T15:56:30`, `${day}T15:56:31`].map(second!)).toEqual([undefined, undefined]);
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
  open(swing)(50, at('09:50:00'));
  open({ ...swing, status: 'paused' })(50, at('09:55:00'));
  const [run] = open(swing)(50, at('14:00:00'));
  expect(run!.report).toBeNull();
});

describe('without an account', () => {
  const unknown = { accountStatus: 'failed', portfolioSnapshot: null } as const;
  const loading = { ...unknown, accountStatus: 'loading' } as const;

  it('a strategy only alerts, and runs again on the bar once the account is known', () => {
    const { open } = createBrowser(`
      const held = context.position?.position ?? 0;
      if (sdk.state.bought && !held) sdk.state.bought = 0;
      return { summary: held + ' ' + (sdk.state.bought ?? 'none') };`);
    const play = (...moments: [number, Partial<StrategyContextInput>][]) => {
      const window = open(swing);
      return moments.map(([bars, moment]) => {
        const [{ report, waitsFor }] = window(bars, moment) as [ClientStrategyEvaluation];
        return [waitsFor?.code ?? report?.result.summary, report?.isLate].join();
      });
    };
    expect(play([50, unknown], [50, holds(20)], [51, holds(20)])).toEqual([
      '0 none,false',
      '20 none,true',
      '20 none,false',
    ]);
    // Also after a reload, and never with what it has noted about the account's shares.
    expect(play([52, loading], [52, unknown])).toEqual(['ACCOUNT_LOADING,', '0 none,false']);
    expect(play([52, holds(20)])).toEqual(['20 none,true']);
  });
});

test('a strategy also watches what it has bought in another window', () => {
  const { open } = createBrowser('');
  const [first, second] = [open(swing), open(swing)];
  for (const window of [first, second]) window(50, holds(0));
  const strategy = { ...swing, id: 'one' } as const;
  let changes = 0;
  second.memory.entered.subscribe(() => (changes += 1));
  first.memory.noteEntry({
    strategy,
    symbol: 'AAPL',
    account: makeContext(50, holds(0)).accountName,
  });
  first(51, holds(5));
  expect([changes, second.memory.entered.get()]).toEqual([1, { one: ['AAPL'] }]);
  // Its account may show the shares a moment later.
  second(51, holds(0));
  second(51, holds(5));
  expect(second.memory.entered.get()).toEqual({ one: ['AAPL'] });
  second(52, holds(0));
  expect(second.memory.entered.get()).toEqual({ one: [] });
});

test('a window that doesn’t show the shares of another yet leaves the next bar to that one', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { open } = createBrowser('return { summary: context.position ? "holds" : "buys" };');
  const [first, second] = [open(swing), open(swing)];
  const see = (window: typeof first, bars: number, position: number) =>
    window(bars, holds(position))[0]!.report?.result.summary;
  for (const window of [first, second]) see(window, 50, 0);
  see(first, 50, 5);
  expect([see(second, 51, 0), see(first, 51, 5), see(second, 51, 5)]).toEqual([
    'buys',
    'holds',
    'holds',
  ]);
  // They may also be gone, if the other window was closed meanwhile.
  const third = open(swing);
  see(third, 51, 0);
  see(first, 51, 5);
  see(third, 52, 0);
  vi.advanceTimersByTime(60_000);
  expect(see(third, 52, 0)).toBe('buys');
});

test('a strategy goes on watching what it has bought, and enters only where it runs', () => {
  const now = () => Date.parse('2026-01-05T15:00:00Z');
  const memory = createStateMemory(undefined, now);
  const evaluate = createEvaluationEngine(now, { memory });
  const code = `exports.evaluate = ({ position }, sdk) => position
    ? sdk.actions.signal('exit', 'Sells.', { orderPayload: { side: 'sell' } })
    : sdk.actions.signal('long', 'Buys.', { orderPayload: { side: 'buy', quantity: 1 } });`;
  const strategy = { ...swing, id: 'one', status: 'active', code } as const;
  /** Returns the orders after the user has selected a symbol. */
  const select = (selectedSymbol: string, bars: number, held: Partial<StrategyContextInput>) => {
    const plans = planStrategies([strategy], { selectedSymbol }, memory.entered.get());
    return evaluate({ contexts: [makeContext(bars, held)], plans }).map(
      (run) => buildStrategyOrder(run, 'key')?.intent.side ?? 'nothing',
    );
  };
  expect(select('AAPL', 50, holds(0))).toEqual(['buy']);
  expect(select('MSFT', 51, holds(0))).toEqual([]);
  memory.noteEntry({ strategy, symbol: 'AAPL', account: makeContext(50, holds(0)).accountName });
  // In another account, the shares aren't its own.
  expect(select('MSFT', 52, holds(5, { account: { broker: 'ib' } }))).toEqual(['nothing']);
  expect(select('MSFT', 52, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 53, holds(5))).toEqual(['sell']);
  expect(select('MSFT', 54, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 55, holds(5))).toEqual([]);
});

test('shares that the user buys after an entry that came to nothing aren’t the strategy’s', () => {
  let now = Date.parse('2026-01-05T15:00:00Z');
  const memory = createStateMemory(undefined, () => now);
  const evaluate = createEvaluationEngine(undefined, { memory });
  const strategy: ClientStrategyDocument = {
    ...swing,
    id: 'one',
    status: 'active',
    symbols: ['AAPL'],
    code: 'exports.evaluate = () => null;',
  };
  const plans = planStrategies([strategy]);
  memory.noteEntry({ strategy, symbol: 'AAPL', account: makeContext(50, holds(0)).accountName });
  expect(memory.entered.get()).toEqual({ one: ['AAPL'] });
  // The app was closed until its stop-loss had filled.
  now += 86_400_000;
  for (const shares of [0, 5])
    evaluate({ contexts: [makeContext(50, { ...holds(shares), ...onNextDay(50) })], plans });
  expect(memory.entered.get()).toEqual({ one: [] });
});

describe('a split', () => {
  const notes = `
    const before = JSON.stringify(sdk.state.all());
    sdk.state.high ??= 200; sdk.state.sold ??= true; sdk.state.phase ??= 'half';
    return { summary: before };`;
  const play = (more: string, ...later: Partial<StrategyContextInput>[]) => {
    const { open } = createBrowser(notes, more);
    open(swing)(50, holds(100, { averageCost: 150 }));
    const runs = later.map((held) => open(swing)(51, { ...onNextDay(51), ...held })[0]!);
    const { report, split } = runs.at(-1)!;
    return [JSON.parse(report!.result.summary) as unknown, split];
  };
  const split = holds(200, { averageCost: 75 });
  const forgotten = { factor: 2, date: '2026-01-06' };

  it('takes the numbers that a strategy has noted, unless it converts them', () => {
    expect(play('', split)).toEqual([{ sold: true, phase: 'half' }, forgotten]);
    const convert = `exports.onSplit = ({ high, neverSet }, factor) =>
      ({ high: high / factor, neverSet: neverSet / factor });`;
    expect(play(convert, split)).toEqual([{ high: 100 }, null]);
    expect(play('exports.onSplit = () => { throw 1; };', split)[1]).toEqual(forgotten);
  });

  it.each([
    ['a purchase', holds(200, { averageCost: 125 })],
    ['a sale', holds(50, { averageCost: 150 })],
    ['a new position', holds(20, { averageCost: 75 })],
    ['a transfer of shares without a cost', holds(149, { averageCost: 100.67 })],
  ])('is no %s', (_, held) => {
    expect(play('', held)).toEqual([{ high: 200, sold: true, phase: 'half' }, null]);
  });

  it('in the other direction may leave part of a share, which is paid out', () => {
    expect(play('', holds(33, { averageCost: 450 }))[1]).toMatchObject({ factor: 1 / 3 });
  });
});
