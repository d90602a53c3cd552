import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { createStore } from '../../foundation/store';
import { addSymbol, changeItem, removeSymbol } from './list-changes';
import { loadWatchlist, saveSelectedSymbol, saveWatchlist, watchlistKey } from './stored-watchlist';

const stored = new Map<string, string>();

beforeEach(() => {
  stored.clear();
  vi.restoreAllMocks();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

const summary = {
  regularSessionPrice: 100,
  regularSessionPreviousClose: 98,
  regularSessionChange: 2,
  regularSessionChangePercent: 2.04,
  regularSessionDate: '2026-01-02',
};
const noSummary = Object.fromEntries(Object.keys(summary).map((name) => [name, null]));

describe('the stored watchlist', () => {
  test.each([
    ['the default symbols on the first visit', undefined, ['QQQ', 'SPY', 'NVDA'], 'SPY'],
    ['an emptied list', '[]', [], null],
    ['nothing from an invalid value', '{"symbol":"SPY"}', [], null],
    ['bare symbols', '[" aapl ","brk b",7,null,{},"btc-usd"]', ['AAPL', 'BRKB', 'BTC-USD'], 'AAPL'],
    [
      'a duplicate symbol once',
      '["msft",{"symbol":"MSFT","previousClose":9},"spy"]',
      ['MSFT', 'SPY'],
      'SPY',
    ],
  ])('loads %s', (_case, text, symbols, selected) => {
    if (text) stored.set(watchlistKey, text);
    const list = loadWatchlist();
    expect(list.symbols).toEqual(symbols);
    expect([...list.items.keys()]).toEqual(symbols);
    expect(list.selectedSymbol).toBe(selected);
    for (const item of list.items.values()) expect(item.previousClose).toBeNull();
  });

  it('loads empty and logs an error if unreadable, without being overwritten', () => {
    const error = vi.spyOn(console, 'error').mockReturnValue();
    stored.set(watchlistKey, '[{"symbol":');
    expect(loadWatchlist().symbols).toEqual([]);
    expect(error).toHaveBeenCalledWith(
      '[WatchList]',
      'Error loading watchlist:',
      expect.anything(),
    );
    expect(stored.get(watchlistKey)).toBe('[{"symbol":');
  });

  test.each([
    ['complete', { regularSessionSummaryVersion: 4 }, summary],
    ['of another version', { regularSessionSummaryVersion: 3 }, noSummary],
    ['without its date', { regularSessionSummaryVersion: 4, regularSessionDate: null }, noSummary],
  ])('restores a session summary only if complete: %s', (_case, fields, expected) => {
    const entry = { symbol: 'SPY', previousClose: '123.4', ...summary, ...fields };
    stored.set(watchlistKey, JSON.stringify([entry]));
    expect(loadWatchlist().items.get('SPY')).toMatchObject({ previousClose: 123.4, ...expected });
  });

  it('restores what was saved, with the selection but no live prices', () => {
    const list = createStore(loadWatchlist());
    changeItem(list, 'NVDA', (item) => ({ ...item, ...summary, previousClose: 98, lastPrice: 99 }));
    saveWatchlist(list.get());
    saveSelectedSymbol('NVDA');
    const { items, selectedSymbol } = loadWatchlist();
    expect(items.get('NVDA')).toMatchObject({ ...summary, previousClose: 98, lastPrice: null });
    expect(selectedSymbol).toBe('NVDA');
  });

  it('reports unavailable storage once, and goes on without', () => {
    const error = vi.spyOn(console, 'error').mockReturnValue();
    const refuse = () => {
      throw new Error('Refused');
    };
    vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse });
    const list = loadWatchlist();
    saveWatchlist(list);
    saveWatchlist(list);
    expect(list.symbols).toEqual(['QQQ', 'SPY', 'NVDA']);
    expect(error).toHaveBeenCalledOnce();
  });
});

describe('changing the list', () => {
  it('keeps all other rows the same objects', () => {
    const list = createStore(loadWatchlist());
    const before = list.get();
    changeItem(list, 'SPY', (item) => item);
    expect(list.get()).toBe(before);
    changeItem(list, 'SPY', (item) => ({ ...item, lastPrice: 5 }));
    const { items, symbols } = list.get();
    expect(symbols).toBe(before.symbols);
    expect(items.get('QQQ')).toBe(before.items.get('QQQ'));
    expect(items.get('SPY')).toMatchObject({ lastPrice: 5 });
  });

  it('adds a symbol once, and selects nothing in place of a removed one', () => {
    const list = createStore(loadWatchlist());
    addSymbol(list, 'AMD');
    addSymbol(list, 'AMD');
    removeSymbol({ list, recentPrices: new Map() }, 'SPY');
    expect(list.get()).toMatchObject({ symbols: ['QQQ', 'NVDA', 'AMD'], selectedSymbol: null });
    expect([...list.get().items.keys()]).toEqual(['QQQ', 'NVDA', 'AMD']);
  });

  it('adds a symbol whose removal is dated in the future', () => {
    const clock = vi.spyOn(Date, 'now').mockReturnValue(2e12);
    const list = createStore(loadWatchlist());
    removeSymbol({ list, recentPrices: new Map() }, 'SPY');
    saveWatchlist(list.get());
    clock.mockReturnValue(1.9e12);
    addSymbol(list, 'SPY');
    saveWatchlist(list.get());
    expect(loadWatchlist().symbols).toContain('SPY');
  });

  it('drops the recent prices of a removed symbol only', () => {
    const samples = [{ timestamp: 0, price: 5 }];
    const recentPrices = new Map(Object.entries({ SPY: samples, QQQ: samples }));
    removeSymbol({ list: createStore(loadWatchlist()), recentPrices }, 'SPY');
    expect([...recentPrices.keys()]).toEqual(['QQQ']);
  });
});
