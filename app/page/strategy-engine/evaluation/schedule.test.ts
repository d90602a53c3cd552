/*
 * Checks how a schedule resolves at a given second of a New York day, and what is derived from it
 * and from a strategy's document: the evaluation key, the bar size and whether the strategy is
 * reset every day. `at` resolves a schedule, normally the shared `spec`, against a state, while
 * `build` takes a schedule on through the cadence to the key. The tables hold literal clock times,
 * so a change to `spec` shifts the expected reasons with it.
 */
import { describe, expect, it } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { EvaluationCadence } from '../../../shared/strategy-evaluations';
import { makeContext } from '../fixtures/make-context';
import type { StrategyModuleMetadata, StrategyScheduleSpec } from '../types';
import {
  buildEvaluationKey,
  isIntradayStrategy,
  resolveEvaluationBarSize,
  resolveCadence,
} from './keys';
import { resolveStrategySchedule } from './schedule';

/**
 * The windows of 'first' (09:30:00 to 09:31:00) and 'second' (09:30:30 to 09:31:00, by the default
 * of 30 seconds) overlap, so the order in the list decides between them. The last two entries are
 * dropped: one is null, the other has no key.
 */
const spec: StrategyScheduleSpec = {
  triggers: [
    { key: 'first', at: '09:30', windowSeconds: 60 },
    { key: ' second ', at: ' 9:30:30 ', note: 'mine' },
    { key: 'never', at: 'noon' },
    { key: 'exact', at: '10:00', windowSeconds: 0 },
    null as never,
    { at: '9:00' } as never,
  ],
  activePhases: ['holding'],
};
/**
 * The flag holds the date, so it ends the trigger for that day only. The same flag for 2026-01-04
 * leaves 'first' open in the table below.
 */
const fired = { '__scheduleOnce:2026-01-05:first': true };

/** Returns the schedule at a time in New York (winter time). */
function at(time: string, state = {}, schedule = spec) {
  const context = makeContext(50, { now: `2026-01-05T${time}-05:00` });
  return resolveStrategySchedule(schedule, context, state);
}

describe('the schedule', () => {
  // A window includes its last second. At 09:31:00 'second' is 30 seconds old and still open; at
  // 09:31:01 the two are 61 and 31 seconds old, and both have closed. A window of 0 seconds is
  // therefore open at 10:00:00 and closed a second later.
  it.each([
    ['09:29:59', {}, 'waiting-for-schedule'],
    ['09:30:45', {}, 'trigger:first'],
    ['09:30:45', fired, 'trigger:second'],
    ['09:30:45', { '__scheduleOnce:2026-01-04:first': true }, 'trigger:first'],
    ['09:31:00', fired, 'trigger:second'],
    ['09:31:01', {}, 'waiting-for-schedule'],
    ['10:00:00', {}, 'trigger:exact'],
    ['10:00:01', {}, 'waiting-for-schedule'],
    ['12:00:00', { phase: 'holding' }, 'active-phase:holding'],
    ['12:00:00', { phase: 'done' }, 'waiting-for-schedule'],
  ])('at %s with the state %j has the reason %s', (time, state, reason) => {
    const schedule = at(time, state);
    expect(schedule).toMatchObject({ mode: 'scheduled', reason, currentTimeEt: time });
    expect(schedule.shouldEvaluate).toBe(reason !== 'waiting-for-schedule');
  });

  it('includes the time since its trigger', () => {
    // Key and time come back trimmed, while a field that the schedule doesn't use, such as `note`,
    // is carried along.
    expect(at('09:30:45', fired).currentTrigger).toEqual({
      key: 'second',
      at: '9:30:30',
      note: 'mine',
      windowSeconds: 30,
      secondsSince: 15,
      secondsUntil: -15,
    });
  });

  it('is continuous without triggers, whatever the phase', () => {
    // Text in place of the list counts as no triggers. The active phase is then ignored too,
    // because the context's own schedule is returned before the phase is read.
    for (const none of [{}, { triggers: 'soon' as never, activePhases: ['holding'] }]) {
      expect(at('12:00:00', { phase: 'holding' }, none)).toMatchObject({
        mode: 'continuous',
        reason: 'continuous',
        activePhase: null,
        shouldEvaluate: true,
        currentSecondsEt: 43_200,
      });
    }
  });
});

describe('the evaluation key', () => {
  const quote = { lastPrice: 101, lastUpdate: '2026-01-05T15:05:07.250Z' };
  const context = makeContext(50, { watchItem: quote });
  const { date, close } = context.latestBar!;
  const build = (metadata: StrategyModuleMetadata, state = {}, on = context) => {
    const schedule = resolveStrategySchedule(metadata.schedule, on, state);
    const cadence = resolveCadence({ evaluate: () => null, metadata }, schedule);
    return buildEvaluationKey(on, schedule, '1 min', cadence);
  };

  // A key that stays the same means nothing new to evaluate, so each cadence puts in what it waits
  // for: the bar's date, also its close and the quote's time, or the quote's time and price. The
  // unknown cadence 'soon' ends up as bar_close.
  it.each([
    ['bar_close', `bar_close|1 min|${date}`],
    ['soon', `bar_close|1 min|${date}`],
    ['bar_update', `bar_update|1 min|${date}|${close}|${quote.lastUpdate}`],
    ['tick', `tick|${date}|${quote.lastUpdate}|101`],
    ['scheduled', 'scheduled|2026-01-05|continuous'],
  ])('with the cadence %s is %s', (cadence, key) => {
    expect(build({ evaluationCadence: cadence as EvaluationCadence })).toBe(key);
  });

  it('changes with each bar while a phase is active', () => {
    const holding = { phase: 'holding' };
    // No trigger is open at this context's time, so the key names the phase. It includes the bar's
    // date, or else a strategy that holds a position would have the same key on the next bar.
    expect(build({ schedule: spec }, holding)).toBe(`scheduled:holding|1 min|${date}`);
  });

  it('needs no bar', () => {
    expect(build({}, {}, makeContext(0, { now: 0 }))).toBe('bar_close|1 min|no-bar');
  });

  // A readable evaluationTime of the document comes before the module's primaryBarSize, and that
  // before its requiredBarSizes. From the list, 15m is chosen although 1 day stands before it, and
  // 'soon' is passed over. Short forms are written out, as 5m becomes '5 mins'.
  it.each([
    ['5m', { primaryBarSize: '1 min' }, '5 mins'],
    [undefined, { primaryBarSize: '1 hour', requiredBarSizes: ['1 min'] }, '1 hour'],
    ['soon', { requiredBarSizes: ['1 day', '15m', '30 mins', 'soon'] }, '15 mins'],
    [undefined, {}, '1 min'],
  ])('for evaluationTime %s and %j uses bars of %s', (evaluationTime, metadata, expected) => {
    const strategy = { id: 'one', definition: { trigger: { evaluationTime } } };
    expect(resolveEvaluationBarSize(strategy, { evaluate: () => null, metadata })).toBe(expected);
  });
});

describe('strategy documents', () => {
  // The horizon outweighs the archetype, as the first row shows. A document with neither counts as
  // intraday.
  it.each([
    [{ horizon: 'intraday', archetype: 'swing' }, true],
    [{ horizon: 'swing' }, false],
    [{ archetype: 'trade' }, true],
    [{ archetype: 'rotation' }, false],
    [{}, true],
  ])('%j are reset every day: %s', (strategy: Partial<ClientStrategyDocument>, expected) => {
    expect(isIntradayStrategy({ id: 'one', ...strategy })).toBe(expected);
  });
});
