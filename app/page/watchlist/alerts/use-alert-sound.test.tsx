import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAlertSound } from './use-alert-sound';

it('plays once in another window if this one may play none', async () => {
  vi.spyOn(navigator.userActivation, 'hasBeenActive', 'get').mockReturnValue(true);
  const silent = vi.fn(async () => false);
  const audible = vi.fn(async () => true);
  const sounds: ((alertId: string) => Promise<void>)[] = [];
  function Window({ play }: { play: () => Promise<boolean> }) {
    sounds.push(useAlertSound(play));
    return null;
  }
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => root.unmount());
  root.render([silent, audible, audible].map((play, index) => <Window key={index} play={play} />));
  await expect.poll(() => sounds.length).toBe(3);
  await sounds[0]!('first');
  await expect.poll(() => audible.mock.calls.length).toBe(1);
  // Messages arrive in order, so a second sound for the first alert would have come by now.
  await sounds[0]!('second');
  await expect.poll(() => audible.mock.calls.length).toBe(2);
  expect(silent).toHaveBeenCalledTimes(2);
});
