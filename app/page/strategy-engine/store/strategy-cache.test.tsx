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

  function serve(strategies: ClientStrategyDocument[]) {
    const reply = async () => Response.json({ success: true, strategies });
    vi.stubGlobal('fetch', vi.fn(reply));
  }

  it('merges newer strategies from the server and notifies subscribers', async () => {
    const held = [
      { id: 'a', name: 'mine', updatedAt: at(3) },
      { id: 'b', name: 'old', updatedAt: at(1) },
      { id: 'c', updatedAt: at(2) },
    ];
    localStorage.setItem(strategiesKey, JSON.stringify(held));
    const onChange = vi.fn();
    const stop = subscribeClientStrategyDocuments(onChange);
    serve([]);
    expect(await pullClientStrategies()).toEqual(held);
    expect(onChange).not.toHaveBeenCalled();

    serve([
      { id: 'a', name: 'theirs', updatedAt: at(2) },
      { id: 'b', name: 'new', updatedAt: at(4) },
      { id: 'd', updatedAt: at(1) },
    ]);
    const merged = await pullClientStrategies();
    expect(merged.map(({ id, name }) => [id, name])).toEqual([
      ['b', 'new'],
      ['a', 'mine'],
      ['c', undefined],
      ['d', undefined],
    ]);
    expect(readClientStrategyDocuments()).toEqual(merged);
    expect(onChange).toHaveBeenCalledTimes(1);
    window.dispatchEvent(new StorageEvent('storage', { key: strategiesKey }));
    window.dispatchEvent(new StorageEvent('storage', { key: 'other' }));
    window.dispatchEvent(new StorageEvent('storage', { key: null }));
    expect(onChange).toHaveBeenCalledTimes(3);
    stop();
    window.dispatchEvent(new StorageEvent('storage', { key: null }));
    expect(onChange).toHaveBeenCalledTimes(3);
  });

  it('takes over a file edit that kept its date and version', async () => {
    const strategy = { id: 'a', updatedAt: at(1), version: 2 };
    const live = { ...strategy, definition: { executionMode: 'live' as const } };
    const manual = { ...strategy, definition: { executionMode: 'manual' as const } };
    localStorage.setItem(strategiesKey, JSON.stringify([live]));
    const onChange = vi.fn();
    const stop = subscribeClientStrategyDocuments(onChange);
    serve([manual]);
    expect(await pullClientStrategies()).toEqual([manual]);
    expect(await pullClientStrategies()).toEqual([manual]);
    // No notification without a change, so that strategies aren't evaluated again.
    expect(onChange).toHaveBeenCalledTimes(1);
    stop();
  });

  it('works without the server and with full browser storage', async () => {
    localStorage.setItem(strategiesKey, '[{"id":"a"}]');
    vi.stubGlobal('fetch', vi.fn().mockRejectedValue(new Error('offline')));
    expect(await pullClientStrategies()).toEqual([{ id: 'a' }]);
    serve([{ id: 'b', updatedAt: at(1) }]);
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    expect((await pullClientStrategies()).map(({ id }) => id)).toEqual(['b', 'a']);
    localStorage.removeItem(strategiesKey);
    expect(readClientStrategyDocuments()).toEqual([]);
  });
});
