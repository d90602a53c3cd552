/*
 * Runs a stored value through a real React root and real local storage. An iframe plays the other
 * window, because the browser sends storage events to other documents of the origin, not to the
 * one that wrote.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import { createStoredValue, useStoredValue } from './stored-value';

it('re-renders after a write in this window or another, and survives malformed JSON', async () => {
  const stored = createStoredValue({ key: 'names', parse: (names = []) => names as string[] });
  const Names = () => `[${useStoredValue(stored).join()}]`;
  const place = document.createElement('div');
  const root = createRoot(place);
  const frame = document.body.appendChild(document.createElement('iframe'));
  onTestFinished(() => {
    root.unmount();
    frame.remove();
  });
  // Forces the first render to finish before the next line reads the text.
  flushSync(() => root.render(<Names />));
  expect(place.textContent).toBe('[]');

  stored.write(['here']);
  await expect.poll(() => place.textContent).toBe('[here]');
  const otherWindow = frame.contentWindow!;
  otherWindow.localStorage.setItem('names', '["there"]');
  await expect.poll(() => place.textContent).toBe('[there]');
  // The cut JSON makes `read` throw inside, and the default `recover` then gives the empty list.
  otherWindow.localStorage.setItem('names', '["cut');
  await expect.poll(() => place.textContent).toBe('[]');
});
