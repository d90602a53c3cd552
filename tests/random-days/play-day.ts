import fc, { type IAsyncProperty } from 'fast-check';
import { dayKinds, type DayKindName } from './kinds';

/**
 * Plays the random day of that number. Returns null if it was good, else why it wasn't. With `isShortened`, it goes
 * on for minutes, and adds the shortest day that still fails.
 */
export async function playDay(
  kind: DayKindName,
  seed: number,
  { isShortened }: { isShortened: boolean },
): Promise<string | null> {
  const day: IAsyncProperty<[unknown]> = dayKinds[kind];
  // Neighbouring seeds would begin with similar choices.
  const mixed = Math.imul(seed, 0x9e3779b1);
  const { failed, counterexample, errorInstance, numShrinks } = await fc.check(day, {
    seed: mixed,
    numRuns: 1,
    endOnFailure: !isShortened,
  });
  if (!failed) return null;
  const reason = errorInstance instanceof Error ? errorInstance.message : String(errorInstance);
  const again = `npm run random-days -- ${kind} ${seed} 1`;
  return [
    `Day ${seed} of "${kind}": ${reason}`,
    ...(isShortened
      ? [`Shortened ${numShrinks} times:`, JSON.stringify(counterexample?.[0], null, 2), again]
      : [`To shorten the day: ${again}`]),
  ].join('\n');
}
