import { describe, expect, it } from 'vitest';
import type { StrategySchedule } from '../../../shared/strategy-context';
import { minuteBars } from '../fixtures/candles';
import { makeContext } from '../fixtures/make-context';
import { createStrategySdk } from './index';
import { createStrategyState } from './strategy-state';

function makeSdk(stored: Record<string, unknown> = {}, schedule: Partial<StrategySchedule> = {}) {
  const context = makeContext();
  const state = createStrategyState(stored);
  const sdk = createStrategySdk({
    state,
    logs: [],
    schedule: { ...context.schedule, ...schedule },
  });
  return { ...sdk, context, collect: state.collect };
}

describe('the state of a strategy', () => {
  it('keeps values that were set, and assigned fields that are valid JSON', () => {
    const { state, collect } = makeSdk({ old: 1, list: [1] });
    const date = new Date();
    const twice = {};
    state.set('date', date);
    state.set('get', 'not the function');
    Object.assign(state, { old: 2, added: 3, date2: date, twice: [twice, twice], call: () => 1 });
    (state['list'] as number[]).push(2);
    expect(collect()).toEqual({
      old: 2,
      list: [1, 2],
      date,
      get: 'not the function',
      added: 3,
    });
    expect(state.all()).toEqual(collect());
    expect(state.get()).toEqual(collect());
    expect(['old', 'added', 'all', 'none'].map((key) => state.get(key))).toEqual([
      2,
      3,
      null,
      null,
    ]);
  });

  it('forgets what was deleted or set to undefined', () => {
    const { state, collect } = makeSdk({ deleted: 1, assigned: 1, set: 1, kept: 1 });
    delete state['deleted'];
    state['assigned'] = undefined;
    state.set('set', undefined);
    expect(collect()).toEqual({ kept: 1 });
    expect(['deleted', 'assigned', 'set'].map((key) => state.get(key))).toEqual([null, null, null]);
  });

  it('works on a copy, even of circular data', () => {
    const stored: Record<string, unknown> = { deep: { list: [1] } };
    stored['self'] = stored;
    const { state } = makeSdk(stored);
    (state['deep'] as { list: number[] }).list.push(2);
    expect(stored['deep']).toEqual({ list: [1] });
  });
});

describe('schedule triggers', () => {
  it('fire once a day', () => {
    const open = { currentTriggerKey: 'open', dateEt: '2026-01-05' };
    const morning = makeSdk({}, open);
    expect(morning.schedule.once('close')).toBe(false);
    expect(morning.schedule.once()).toBe(true);
    expect([morning.schedule.once(), morning.schedule.once('open')]).toEqual([false, false]);
    const later = makeSdk(morning.collect(), open).schedule;
    expect([later.hasFired('open'), later.once()]).toEqual([true, false]);
    expect(makeSdk(morning.collect(), { ...open, dateEt: '2026-01-06' }).schedule.once()).toBe(
      true,
    );
  });

  it('can be marked by hand, and need a key', () => {
    const { schedule } = makeSdk();
    expect([schedule.once(), schedule.isTrigger('open'), schedule.currentTrigger()]).toEqual([
      false,
      false,
      null,
    ]);
    schedule.mark();
    schedule.mark('noon');
    expect([schedule.hasFired('noon'), schedule.once('noon'), schedule.once('night')]).toEqual([
      true,
      false,
      true,
    ]);
  });
});

describe('actions', () => {
  const { alert, signal, log } = makeSdk().actions;

  it.each([
    [alert('Look', { a: 1 }), { type: 'alert', summary: 'Look', payload: { a: 1 } }],
    [
      alert({ summary: ' ', level: 5 }),
      { summary: 'Signal monitor alert.', payload: { level: 5 } },
    ],
    [alert({ message: 'Look', payload: { a: 1 }, b: 2 }), { summary: 'Look', payload: { a: 1 } }],
    [signal('long'), { type: 'signal', summary: 'Directional signal.', signal: 'long' }],
    [signal({ direction: 'up', signal: 'long' }), { signal: undefined, payload: undefined }],
    [signal({ signal: 'exit', message: 'Out' }), { signal: 'exit', summary: 'Out' }],
    [log('Note', { a: 1 }), { type: 'log', summary: 'Note', payload: { a: 1 } }],
  ])('returns %j', (action, expected) => {
    expect(action).toMatchObject(expected);
  });
});

describe('bars by time of day', () => {
  const { bars } = makeSdk();
  const fives = ['14:29:55', '14:30:00', '14:30:05', '14:31:00'].map((time) => ({
    ...minuteBars[0]!,
    date: `2026-01-05T${time}.000Z`,
  }));
  const time = (bar: (typeof fives)[0] | null) => bars.getBarEtTimeFull(bar);

  it.each([
    ['9:30', '09:30:00', '09:30:00', '09:30:05'],
    ['09:30:05', '09:30:05', '09:30:05', '09:30:05'],
    ['9:30:01', null, '09:30:05', '09:30:00'],
    ['9:32', null, null, '09:31:00'],
    ['9:00', null, '09:29:55', null],
    ['24:00', null, null, null],
    ['noon', null, null, null],
  ])('finds the bars at, after and before %s', (clock, at, after, before) => {
    const found = [bars.findAtEt, bars.findAtOrAfterEt, bars.findAtOrBeforeEt];
    expect(found.map((find) => time(find(fives, clock)))).toEqual([at, after, before]);
  });

  it('come from the newest day only', () => {
    const yesterday = fives.map((bar) => ({ ...bar, date: bar.date.replace('-05T', '-04T') }));
    expect(bars.findAtEt([...yesterday, ...fives], '9:30')).toBe(fives[1]);
    expect(bars.betweenEt([...yesterday, ...fives], '9:00', '10:00')).toEqual(fives);
  });

  it('exclude the end of a range', () => {
    expect(bars.betweenEt(fives, '9:30', '9:31').map(time)).toEqual(['09:30:00', '09:30:05']);
    expect(bars.betweenEt(fives, '9:30:01', '9:31:01').map(time)).toEqual(['09:30:05', '09:31:00']);
    expect(bars.betweenEt(fives, '9:30', 'later')).toEqual([]);
    expect(bars.betweenEt(undefined, '9:30', '9:31')).toEqual([]);
  });
});

describe('other symbols', () => {
  const { symbols, bars } = makeSdk();
  const hour = { ...minuteBars[0]!, close: 7 };
  const context = makeContext(50, {
    contextSymbols: {
      SPY: { signalBars: minuteBars.slice(0, 3), barSeries: { '1  Hour': [hour] } },
      QQQ: { signalBars: [], watchItem: { lastPrice: 5 } },
    },
  });

  it('are found by name, with any loaded bar size', () => {
    expect(symbols.get(context, ' spy ')?.symbol).toBe('SPY');
    expect(symbols.bars(context, 'SPY')).toHaveLength(3);
    expect(symbols.latestBar(context, 'SPY', '1 HOUR')).toEqual(hour);
    expect(bars.latestForSize(context, '1 min')?.date).toBe(minuteBars[49]!.date);
    expect([symbols.close(context, 'SPY'), symbols.close(context, 'QQQ')]).toEqual([
      minuteBars[2]!.close,
      5,
    ]);
  });

  it('are null or empty if unknown', () => {
    expect(symbols.get(context, 'IBM')).toBeNull();
    expect(symbols.bars(context, 'IBM')).toEqual([]);
    expect(symbols.latestBar(context, 'SPY', '5 mins')).toBeNull();
    expect(symbols.close(context, 'IBM')).toBeNull();
    expect(bars.forSize(context, undefined as never)).toEqual([]);
  });
});

describe('the P&L of a trade', () => {
  it('is calculated for long and short', () => {
    const { math } = makeSdk();
    expect([math.longPnlPct(100, 110), math.shortPnlPct(100, 80)]).toEqual([10, 25]);
    expect([math.longPnlPct(0, 110), math.shortPnlPct(100, 0)]).toEqual([null, null]);
  });
});
