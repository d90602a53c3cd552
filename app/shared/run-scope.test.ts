import { describe, expect, it } from 'vitest';
import { createRunScopeTest, resolveRunScopeSymbols, type RunScopeOptions } from './run-scope';

const chosen: RunScopeOptions = { selectedSymbol: 'aapl', watchlistSymbols: ['AAPL', 'msft'] };

describe('run scope', () => {
  it.each([
    [{ symbols: ['ibm', ' IBM', 'T'] }, chosen, 'IBM T', 'IBM T'],
    [{}, chosen, 'AAPL', 'AAPL'],
    [{ runScope: 'watchlist', symbols: ['IBM'] }, chosen, 'AAPL MSFT', 'AAPL MSFT'],
    [{ runScope: 'symbols' }, chosen, '', ''],
    // Without a selection or watchlist, the strategy runs on every symbol that has data.
    [{ runScope: 'current' }, {}, '', 'AAPL IBM MSFT T'],
    [{ runScope: 'watchlist' }, {}, '', 'AAPL IBM MSFT T'],
  ] as const)('%j with %j resolves to "%s"', (strategy, options, symbols, runsOn) => {
    const document = { ...strategy, symbols: 'symbols' in strategy ? [...strategy.symbols] : [] };
    expect(resolveRunScopeSymbols(document, options).join(' ')).toBe(symbols);
    const found = ['AAPL', 'ibm', 'MSFT', 'T', ''].filter(createRunScopeTest(document, options));
    expect(found.join(' ').toUpperCase()).toBe(runsOn);
  });
});
