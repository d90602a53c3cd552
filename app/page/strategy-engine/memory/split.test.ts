/*
 * Checks when a changed position counts as a split, and what becomes of a strategy's notes. Each
 * later position is seen by a newly opened window, against 100 shares at 150.
 */
import { describe, expect, it } from 'vitest';
import type { StrategyContextInput } from '../context/context-input';
import { createBrowser, holds, swing } from '../fixtures/browser-windows';
import { onNextDay } from '../fixtures/make-context';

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

  // Without `onSplit`, `high` is forgotten, while the flag and text stay. A converter turns 200
  // into 100; its `neverSet` becomes NaN and is left out.
  it('takes the numbers that a strategy has noted, unless it converts them', () => {
    expect(play('', split)).toEqual([{ sold: true, phase: 'half' }, forgotten]);
    const convert = `exports.onSplit = ({ high, neverSet }, factor) =>
      ({ high: high / factor, neverSet: neverSet / factor });`;
    expect(play(convert, split)).toEqual([{ high: 100 }, null]);
    expect(play('exports.onSplit = () => { throw 1; };', split)[1]).toEqual(forgotten);
  });

  // No row matches 100 shares at 150 with the factor inverted in the cost: 149 at 100.67 keep the
  // total of about 15,000, but 1.49 is no split.
  it.each([
    ['a purchase', holds(200, { averageCost: 125 })],
    ['a sale', holds(50, { averageCost: 150 })],
    ['a new position', holds(20, { averageCost: 75 })],
    ['a transfer of shares without a cost', holds(149, { averageCost: 100.67 })],
  ])('is no %s', (_, held) => {
    expect(play('', held)).toEqual([{ high: 200, sold: true, phase: 'half' }, null]);
  });

  // A third of 100 is 33.33, so 33 remain, at three times the cost.
  it('in the other direction may leave part of a share, which is paid out', () => {
    expect(play('', holds(33, { averageCost: 450 }))[1]).toMatchObject({ factor: 1 / 3 });
  });
});
