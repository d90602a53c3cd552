import { useEffect, useState } from 'react';
import { errorMessage } from '../../../shared/errors';

/**
 * Calls `load` when it changes, and ignores outdated replies. The previous value stays until the
 * next one arrives or fails.
 */
export function useLoaded<Value>(load: () => Promise<Value>, fallbackError: string) {
  const [value, setValue] = useState<Value | null>(null);
  const [failure, setFailure] = useState<{ load: unknown; message: string } | null>(null);
  const [attempt, setAttempt] = useState(0);
  if (failure && failure.load !== load) setFailure(null);

  useEffect(() => {
    let isCurrent = true;
    load().then(
      (loaded) => isCurrent && setValue(loaded),
      (error: unknown) => {
        if (!isCurrent) return;
        setValue(null);
        setFailure({ load, message: errorMessage(error, fallbackError) });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [load, attempt, fallbackError]);

  return {
    value,
    error: failure?.message,
    retry: () => {
      setFailure(null);
      setAttempt(attempt + 1);
    },
  };
}
