/*
 * Checks the stored predictions every second while the component is mounted and at least one is
 * pending.
 */
import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { resolveDirectionPredictions } from './resolve-predictions';

const CHECK_INTERVAL_MS = 1_000;

/** Resolves pending predictions. */
export function usePredictionTracking(desk: Desk): void {
  // Selects a boolean, so the timer isn't restarted by each store change, only when tracking
  // begins or ends.
  const isAnyOpen = useStore(desk.direction, ({ predictions }) =>
    Object.values(predictions).some((one) => one.realtimeResolution?.status === 'pending'),
  );
  useEffect(() => {
    if (!isAnyOpen) return;
    const timer = setInterval(() => void resolveDirectionPredictions(desk), CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [desk, isAnyOpen]);
}
