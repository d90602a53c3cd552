import { act, StrictMode, useEffect } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../shared/client-strategies';
import type { StrategyContext } from '../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../shared/strategy-evaluations';
import { makeContext } from './fixtures/make-context';
import { useClientStrategyEvaluations } from './use-client-strategy-evaluations';

/** Counts its runs where nothing is forgotten between them. */
const code = `
  let runs = 0;
  exports.evaluate = () => {
    runs += 1;
    return { matched: true, summary: [runs, typeof fetch, typeof globalThis].join() };
  };`;
const strategy: ClientStrategyDocument = { id: 'one', status: 'active', symbols: ['AAPL'], code };

let root: Root;
let answers: ClientStrategyEvaluation[][];

/** Hands over new lists at every render, as screens do that don't keep theirs. */
function Screen({ contexts }: { contexts: (StrategyContext | null)[] }) {
  const evaluations = useClientStrategyEvaluations([...contexts], [strategy], {
    watchlistSymbols: ['AAPL'],
  });
  useEffect(() => {
    answers.push(evaluations);
  }, [evaluations]);
  return null;
}

/** Waits until nothing more is drawn. */
async function show(...contexts: (StrategyContext | null)[]): Promise<string[]> {
  await act(async () =>
    root.render(
      <StrictMode>
        <Screen contexts={contexts} />
      </StrictMode>,
    ),
  );
  return answers.at(-1)!.map(({ report }) => report!.result.summary);
}

describe('a screen that runs strategies', () => {
  beforeEach(() => {
    answers = [];
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
    root = createRoot(document.createElement('div'));
  });
  afterEach(async () => {
    await act(async () => root.unmount());
    vi.unstubAllGlobals();
  });

  it('hears of each moment once, however often it is drawn', async () => {
    expect(await show(null)).toEqual([]);
    const context = makeContext(50);
    expect(await show(context, null)).toEqual(['1,undefined,undefined']);
    const heard = answers.length;
    expect(await show(context)).toEqual(['1,undefined,undefined']);
    expect(answers).toHaveLength(heard);
    expect(await show(makeContext(51))).toEqual(['2,undefined,undefined']);
    expect(await show()).toEqual([]);
  });
});
