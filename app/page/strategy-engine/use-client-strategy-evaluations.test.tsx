/*
 * Runs a small strategy through the hook inside a real React root in strict mode and checks how
 * often it was evaluated. The strategy counts its runs twice, in a module variable and in its
 * stored state, and its summary exposes both. Comparing the two counts tells a repeated run from a
 * new page, where the variable starts over but the state goes on.
 */
import { act, StrictMode, useEffect, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { makeContext } from './fixtures/make-context';
import { openStateMemory } from './memory/open-state-memory';
import { planStrategies } from './plan-strategies';
import { useClientStrategyEvaluations } from './use-client-strategy-evaluations';

/** Counts its runs in a variable, which lasts as long as the page, and in its state. */
const code = `
  let runs = 0;
  exports.evaluate = (context, sdk) => {
    runs += 1;
    sdk.state.runs = (sdk.state.runs ?? 0) + 1;
    return { summary: [runs, sdk.state.runs, typeof fetch, typeof globalThis].join() };
  };`;
/**
 * Planned once, so the plan objects stay the same while the arrays around them change.
 */
const plans = planStrategies([{ id: 'one', status: 'active', symbols: ['AAPL'], code }]);

let root: Root;
let updates: ClientStrategyEvaluation[][];

/** Passes new arrays at every render, like screens without memoization. */
function Screen({ contexts }: { contexts: (StrategyContext | null)[] }) {
  const [memory] = useState(() => openStateMemory('client_strategy'));
  const evaluations = useClientStrategyEvaluations([...contexts], [...plans], { memory });
  // Records only results with a new identity, so the length of `updates` shows whether the hook
  // produced another one.
  useEffect(() => {
    updates.push(evaluations);
  }, [evaluations]);
  return null;
}

/** Renders, and waits until React is idle. */
async function show(...contexts: (StrategyContext | null)[]): Promise<string[]> {
  await act(async () =>
    root.render(
      <StrictMode>
        <Screen contexts={contexts} />
      </StrictMode>,
    ),
  );
  return updates.at(-1)!.map(({ report }) => report!.result.summary);
}

describe('useClientStrategyEvaluations', () => {
  beforeEach(() => {
    updates = [];
    localStorage.clear();
    // Tells React that this environment uses `act`; without it React warns about it.
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
    root = createRoot(document.createElement('div'));
  });
  afterEach(async () => {
    await act(async () => root.unmount());
    vi.unstubAllGlobals();
  });

  it('evaluates each context once, and continues on the next page', async () => {
    expect(await show(null)).toEqual([]);
    const context = makeContext(50);
    // The parts are the variable, the state, and the types of `fetch` and `globalThis`, both of
    // which the strategy must see as undefined. The null context is skipped.
    expect(await show(context, null)).toEqual(['1,1,undefined,undefined']);
    const updateCount = updates.length;
    expect(await show(context)).toEqual(['1,1,undefined,undefined']);
    // The same context in a new array brings neither a run nor a new result.
    expect(updates).toHaveLength(updateCount);
    expect(await show(makeContext(51))).toEqual(['2,2,undefined,undefined']);
    expect(await show()).toEqual([]);

    await act(async () => root.unmount());
    root = createRoot(document.createElement('div'));
    // The variable is back at 1, while the state went from 2 to 3. Strict mode runs the effects of
    // a new mount twice, and still this context counts once.
    expect(await show(makeContext(52))).toEqual(['1,3,undefined,undefined']);
  });
});
