import { useEffect } from 'react';
import type { Desk } from '../desk/desk';

/**
 * The copilot goes on answering whatever the user looks at. This stops it when the window closes or
 * the user signs out; what has streamed so far is kept.
 */
export function useRunningAnswers({ chats }: Desk): void {
  useEffect(() => {
    const stop = () => Object.values(chats).forEach((chat) => chat.get().activeAbort?.abort());
    // Closing or reloading the window doesn't unmount components.
    window.addEventListener('pagehide', stop);
    return () => {
      window.removeEventListener('pagehide', stop);
      stop();
    };
  }, [chats]);
}
