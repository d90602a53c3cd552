/*
 * Checks which state of a strategy outlives a reload, a new day or the work of another window. The
 * windows of one browser share a map as their storage, but each has an engine with a memory of its
 * own, so opening another one stands for a reload as well as for a second window. The tests pass
 * numbers of bars to a window and read the summaries, which show the state that a run started
 * from.
 */
import { expect, test } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContextInput } from '../context/context-input';
import { makeContext, onNextDay } from '../fixtures/make-context';
import { createEvaluationEngine } from './engine';
import type { StateStorage } from './state-memory';

/** A browser whose windows run strategies with this code, and return their summaries. */
function createBrowser(body: string) {
  const stored = new Map<string, string>();
  const storage: StateStorage = {
    list: () => [...stored.keys()],
    read: (key) => stored.get(key) ?? null,
    write: (key, text) => void stored.set(key, text),
    remove: (key) => void stored.delete(key),
  };
  const code = `exports.evaluate = (context, sdk) => { ${body} };`;
  // Without arguments the window runs a single strategy with the id 'one'. Given fields replace
  // the defaults, so several strategies need ids of their own.
  const openWindow = (...strategies: Partial<ClientStrategyDocument>[]) => {
    const evaluate = createEvaluationEngine(undefined, { storage });
    const documents = (strategies.length > 0 ? strategies : [{}]).map(
      (fields): ClientStrategyDocument => ({
        id: 'one',
        status: 'active',
        symbols: ['AAPL'],
        code,
        ...fields,
      }),
    );
    // The same number of bars again means the same bar, and one more means a new bar. The
    // summaries of several strategies are joined by commas.
    return (bars: number, changes?: Partial<StrategyContextInput>): string => {
      const contexts = [makeContext(bars, changes)];
      const runs = evaluate({ contexts, strategies: documents, scope: {} });
      return runs.map(({ report }) => report?.result.summary).join();
    };
  };
  return { openWindow, stored };
}

const counts = `
  sdk.state.set('bars', (sdk.state.get('bars') || 0) + 1);
  return { summary: String(sdk.state.get('bars')) };`;

test('a strategy goes on after a reload, and counts the bar of the reload once', () => {
  const { openWindow } = createBrowser(counts);
  const first = openWindow();
  expect([first(50), first(51)]).toEqual(['1', '2']);
  const second = openWindow();
  // The second window evaluates bar 51 from the state before that bar, so it gives 2 again and not
  // 3. Bar 52 then goes on from there.
  expect([second(51), second(52)]).toEqual(['2', '3']);
});

test('a bar that is evaluated again after a reload keeps what was noted the first time', () => {
  const { openWindow } = createBrowser(`
    if (context.price > 100) sdk.state.sold = true;
    return { summary: String(sdk.state.sold) };`);
  // Only a price above 100 sets the mark. After the reload the same bar runs at 99 and doesn't set
  // it, yet bar 51 still finds it, so evaluating a bar again must not discard what its first run
  // stored.
  const at = (lastPrice: number) => ({ watchItem: { lastPrice } });
  expect(openWindow()(50, at(101))).toBe('true');
  const reloaded = openWindow();
  reloaded(50, at(99));
  expect(reloaded(51, at(99))).toBe('true');
});

test('on a new day, only swing strategies that are still listed go on', () => {
  const { openWindow, stored } = createBrowser(counts);
  const swing = { id: 'swing', horizon: 'swing' };
  // Each of the three strategies stores its state. On the next day the one without a horizon
  // starts again at 1, 'swing' goes on to 2, and the entry of 'deleted', which is no longer
  // listed, is removed.
  openWindow({}, swing, { ...swing, id: 'deleted' })(50);
  expect(stored.size).toBe(3);
  expect(openWindow({}, swing)(51, onNextDay(51))).toBe('1,2');
  expect(stored.size).toBe(2);
});

test('a live strategy notices what another open window has done', () => {
  const run = (executionMode: 'live' | 'manual') => {
    const { openWindow } = createBrowser(counts);
    // The second window has itself seen only bar 50. At bar 53 the live strategy takes over the 3
    // that the first window has stored and gives 4, while the manual one goes on from its own 1
    // and gives 2.
    const [first, second] = [1, 2].map(() => openWindow({ definition: { executionMode } }));
    return [first!(50), second!(50), first!(51), first!(52), second!(53)];
  };
  expect(run('live')).toEqual(['1', '1', '2', '3', '4']);
  // Each window asks for its own approvals.
  expect(run('manual')).toEqual(['1', '1', '2', '3', '2']);
});

test('what JSON can’t hold lasts as long as the page', () => {
  // A Set has no JSON form that keeps its items. Within the page it grows from 0 to 2 over three
  // bars, and after the reload it starts empty.
  const { openWindow } = createBrowser(`
    const seen = sdk.state.get('seen') ?? new Set();
    sdk.state.set('seen', new Set([...seen, context.barTime]));
    sdk.state.set('last', context.barTime);
    return { summary: seen.size + typeof sdk.state.all().last };`);
  const first = openWindow();
  expect([first(50), first(51), first(52)]).toEqual(['0string', '1string', '2string']);
  expect(openWindow()(53)).toBe('0string');
});
