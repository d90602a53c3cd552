import { use } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { IdleControllerState } from '../../../shared/desktop-bridge';
import { IdleDataSaverContext, IdleDataSaverProvider, type IdleState } from './index';

const MINUTE_MS = 60_000;
const seen: IdleState[] = [];
/** React renders in real time, unaffected by fake timers. */
const whenDrawn = () =>
  new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
let root: Root;

function Reader() {
  seen.push(use(IdleDataSaverContext));
  return null;
}

function show() {
  root = createRoot(document.createElement('div'));
  flushSync(() =>
    root.render(
      <IdleDataSaverProvider>
        <Reader />
      </IdleDataSaverProvider>,
    ),
  );
}

beforeEach(() => {
  seen.length = 0;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  root.unmount();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('in a browser, turns on the data saver once the tab has been hidden for ten minutes', async () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  const change = (state: DocumentVisibilityState) => {
    visibility.mockReturnValue(state);
    document.dispatchEvent(new Event('visibilitychange'));
  };
  show();
  await vi.advanceTimersByTimeAsync(9 * MINUTE_MS);
  change('visible');
  change('hidden');
  await vi.advanceTimersByTimeAsync(9 * MINUTE_MS);
  await whenDrawn();
  expect(seen.some((state) => state.isUiDataSaverActive)).toBe(false);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  await whenDrawn();
  expect(seen.at(-1)).toMatchObject({ isUiDataSaverActive: true, reason: 'browser-hidden' });
  change('visible');
  await whenDrawn();
  expect(seen.at(-1)).toMatchObject({ isUiDataSaverActive: false, reason: null, idleSince: null });
});

it('in the desktop app, uses its idle state and replaces invalid fields with defaults', async () => {
  let push: (state: IdleControllerState) => void = () => undefined;
  vi.stubGlobal('nimbrelIdle', {
    getState: async () => ({ isUiDataSaverActive: 'true', timeoutMs: 0, wakeGeneration: -1 }),
    onStateChange: (callback: typeof push) => {
      push = callback;
      return () => undefined;
    },
  });
  show();
  await whenDrawn();
  const draws = seen.length;
  const state = { isUiDataSaverActive: true, reason: 'locked', wakeGeneration: 2.7 };
  push(state as IdleControllerState);
  push(state as IdleControllerState);
  await whenDrawn();
  expect(seen[draws - 1]).toMatchObject({ isUiDataSaverActive: false, timeoutMs: 600_000 });
  expect(seen.slice(draws)).toEqual([
    {
      isUiDataSaverActive: true,
      reason: 'locked',
      idleSince: null,
      timeoutMs: 600_000,
      wakeGeneration: 2,
      lastWakeAt: null,
    },
  ]);
});
