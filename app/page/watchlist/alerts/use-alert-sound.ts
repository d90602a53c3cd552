import { useCallback, useEffect, useState } from 'react';
import { claim } from '../../foundation/store';

/**
 * Returns a function that plays an alert's sound in this window or, where the browser allows none before
 * the first click, in another one. `play` returns whether it could.
 */
export function useAlertSound(play: () => Promise<boolean>): (alertId: string) => Promise<void> {
  const [channel] = useState(() => new BroadcastChannel('alert-sound'));
  useEffect(() => {
    async function playForOther({ data: alertId }: MessageEvent<string>): Promise<void> {
      const mayPlay = navigator.userActivation.hasBeenActive;
      if (mayPlay && (await claim(`alert-sound ${alertId}`))) await play();
    }
    const listener = (message: MessageEvent<string>) => void playForOther(message);
    channel.addEventListener('message', listener);
    return () => channel.removeEventListener('message', listener);
  }, [channel, play]);

  return useCallback(
    async (alertId) => {
      if (!(await play())) channel.postMessage(alertId);
    },
    [channel, play],
  );
}
