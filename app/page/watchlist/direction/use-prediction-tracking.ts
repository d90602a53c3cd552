import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { resolveDirectionPredictions } from './resolve-predictions';

const CHECK_INTERVAL_MS = 1_000;

/** Resolves pending predictions, and clears the error when the selection changes. */
export function usePredictionTracking(desk: Desk): void {
  const { direction, list } = desk;
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  const choice = useStore(direction, ({ provider, horizonMinutes, targetPercent }) =>
    [provider, horizonMinutes, targetPercent].join(),
  );
  useEffect(() => direction.set({ failure: null }), [direction, selectedSymbol, choice]);

  const isAnyOpen = useStore(direction, ({ predictions }) =>
    Object.values(predictions).some((one) => one.realtimeResolution?.status === 'pending'),
  );
  useEffect(() => {
    if (!isAnyOpen) return;
    const timer = setInterval(() => void resolveDirectionPredictions(desk), CHECK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [desk, isAnyOpen]);
}
