/*
 * Mounts the hook in separate React roots that stand for windows. Each root makes its own lock
 * request, so they compete although they share one page.
 */
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { useTurn } from './use-turn';

/** Shows whether a window has the turn. */
function openWindow() {
  const place = document.createElement('div');
  const root = createRoot(place);
  const Turn = () => String(useTurn('test-turn'));
  root.render(<Turn />);
  return { root, read: () => place.textContent };
}

it('belongs to one window at a time, and passes on when that ends', async () => {
  const first = openWindow();
  await expect.poll(first.read).toBe('true');
  const [second, third] = [openWindow(), openWindow()];
  await expect.poll(third.read).toBe('false');
  // The second is still waiting, so unmounting it withdraws its request and leaves the third next
  // in line.
  second.root.unmount();
  first.root.unmount();
  await expect.poll(third.read).toBe('true');
  third.root.unmount();
});
