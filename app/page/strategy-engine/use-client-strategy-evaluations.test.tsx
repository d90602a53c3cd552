import { act, StrictMode, useEffect } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { makeContext } from './fixtures/make-context';
import { useClientStrategyEvaluations } from './use-client-strategy-evaluations';

/** Counts its runs in a variable that lasts between them. */
const code = `
  let runs = 0;
  exports.evaluate = () => {
    runs += 1;
    return { matched: true, summary: [runs, typeof fetch, typeof globalThis].join() };
  };`;
const strategy: ClientStrategyDocument = { id: 'one', status: 'active', symbols: ['AAPL'], code };

let root: Root;
let updates: ClientStrategyEvaluation[][];

/** Passes new arrays at every render, like screens without memoization. */
function Screen({ contexts }: { contexts: (StrategyContext | null)[] }) {
  const evaluations = useClientStrategyEvaluations([...contexts], [strategy], {
    watchlistSymbols: ['AAPL'],
  });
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
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
    root = createRoot(document.createElement('div'));
  });
  afterEach(async () => {
    await act(async () => root.unmount());
    vi.unstubAllGlobals();
  });

  it('evaluates each context once, however often the screen renders', async () => {
    expect(await show(null)).toEqual([]);
    const context = makeContext(50);
    expect(await show(context, null)).toEqual(['1,undefined,undefined']);
    const updateCount = updates.length;
    expect(await show(context)).toEqual(['1,undefined,undefined']);
    expect(updates).toHaveLength(updateCount);
    expect(await show(makeContext(51))).toEqual(['2,undefined,undefined']);
    expect(await show()).toEqual([]);
  });
});
