import { useEffect, useEffectEvent } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { useI18n } from '../../foundation/i18n';
import { followPendingSignals } from '../../foundation/live';
import { isSignalSoundEnabled } from '../../trading';
import { notifyStrategySignals } from './notify-strategy-signals';

/** Announces new signals of Python strategies on every screen, where their sound is on. Renders nothing. */
export function StrategySignalNotices() {
  const { t } = useI18n();
  const announce = useEffectEvent((signals: StrategySignal[]) => {
    const isAudible = ({ strategyId }: StrategySignal) =>
      strategyId && isSignalSoundEnabled(strategyId);
    void notifyStrategySignals(signals.filter(isAudible), t);
  });

  useEffect(() => {
    const seenIds = new Set<string>();
    let hasLoaded = false;
    function takeNew(signals: StrategySignal[]): StrategySignal[] {
      const unseen = signals.filter(({ id }) => !seenIds.has(id));
      for (const { id } of unseen) seenIds.add(id);
      return unseen;
    }
    return followPendingSignals({
      onLoad(signals) {
        const unseen = takeNew(signals);
        // Those of the first load aren't new.
        if (hasLoaded) announce(unseen);
        hasLoaded = true;
      },
      onPush: (signal) => announce(takeNew([signal])),
    });
  }, []);
  return null;
}
