/*
 * Runs the strategy cache against a stubbed `fetch` and the real localStorage of the test
 * environment. Each test puts something into storage, pulls from the server, and compares what the
 * pull returns with what a later read gives and how often subscribers were called. Stubs, spies
 * and storage are reset after each test, because the cache module itself is shared by them all.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import {
  pullClientStrategies,
  readClientStrategyDocuments,
  subscribeClientStrategyDocuments,
} from './strategy-cache';

const strategiesKey = 'client_strategy_documents_v1';

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  localStorage.clear();
});

describe('the strategy cache', () => {
  const at = (day: number) => `2026-03-0${day}T15:00:00.000Z`;

  // Builds a new response for each call, since the body of a response can be read only once.
  function serve(strategies: ClientStrategyDocument[]) {
    const reply = async () => Response.json({ success: true, strategies });
    vi.stubGlobal('fetch', vi.fn(reply));
  }

  it('holds what the server has, and notifies subscribers', async () => {
    // `deleted` is unknown to the server and must disappear, and the old name of `b` must be
    // replaced.
    localStorage.setItem(strategiesKey, '[{"id":"deleted"},{"id":"b","name":"old"}]');
    const onChange = vi.fn();
    const stop = subscribeClientStrategyDocuments(onChange);
    const strategies = [
      { id: 'b', name: 'new', updatedAt: at(4) },
      { id: 'a', updatedAt: at(2) },
    ];
    // Served oldest first, so that the expected order, newest first, proves the sorting.
    serve(strategies.toReversed());
    expect(await pullClientStrategies()).toEqual(strategies);
    expect(readClientStrategyDocuments()).toEqual(strategies);
    expect(onChange).toHaveBeenCalledTimes(1);
    window.dispatchEvent(new StorageEvent('storage', { key: strategiesKey }));
    window.dispatchEvent(new StorageEvent('storage', { key: 'other' }));
    window.dispatchEvent(new StorageEvent('storage', { key: null }));
    // One call came from the pull. The event for this key and the one with a null key, which means
    // that the storage was cleared, add two; the other key adds none.
    expect(onChange).toHaveBeenCalledTimes(3);
    stop();
    window.dispatchEvent(new StorageEvent('storage', { key: null }));
    expect(onChange).toHaveBeenCalledTimes(3);

    // An empty reply is a valid answer and empties the cache.
    serve([]);
    expect(await pullClientStrategies()).toEqual([]);
    expect(readClientStrategyDocuments()).toEqual([]);
  });

  it('drops a name that no screen could show', () => {
    localStorage.setItem(strategiesKey, '[{"id":"a","name":null},{"id":"b","name":{}}]');
    // The strict comparison tells a missing `name` from one that is undefined: the field itself
    // has to be gone.
    expect(readClientStrategyDocuments()).toStrictEqual([{ id: 'a' }, { id: 'b' }]);
  });

  it('takes over all strategies if the id of one ends with half an emoji', async () => {
    serve([{ id: 'rocket \ud83d' }, { id: 'a' }]);
    await pullClientStrategies();
    expect(readClientStrategyDocuments()).toHaveLength(2);
  });

  it('takes over a file edit that kept its date and version', async () => {
    const strategy = { id: 'a', updatedAt: at(1), version: 2 };
    const live = { ...strategy, definition: { executionMode: 'live' as const } };
    // Only the definition differs, so comparing dates or versions wouldn't notice the change.
    const manual = { ...strategy, definition: { executionMode: 'manual' as const } };
    localStorage.setItem(strategiesKey, JSON.stringify([live]));
    const onChange = vi.fn();
    const stop = subscribeClientStrategyDocuments(onChange);
    serve([manual]);
    expect(await pullClientStrategies()).toEqual([manual]);
    // The second pull finds the same content in the cache and returns before it writes.
    expect(await pullClientStrategies()).toEqual([manual]);
    // No notification without a change, so that strategies aren't evaluated again.
    expect(onChange).toHaveBeenCalledTimes(1);
    stop();
  });

  it('works without the server and with full browser storage', async () => {
    localStorage.setItem(strategiesKey, '[{"id":"a"}]');
    vi.stubGlobal('fetch', vi.fn().mockRejectedValue(new Error('offline')));
    await expect(pullClientStrategies()).rejects.toThrow('No connection to Nimbrel');
    expect(readClientStrategyDocuments()).toEqual([{ id: 'a' }]);
    serve([{ id: 'b', updatedAt: at(1) }]);
    // Replaced on the prototype, where localStorage finds its methods.
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    // A failed write is logged but doesn't fail the pull: the caller still gets the server's list.
    expect((await pullClientStrategies()).map(({ id }) => id)).toEqual(['b']);
    localStorage.removeItem(strategiesKey);
    // With the key gone a read is empty; it doesn't bring back `b`, which couldn't be stored.
    expect(readClientStrategyDocuments()).toEqual([]);
  });
});
