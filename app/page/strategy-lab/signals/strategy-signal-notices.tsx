import { useEffect, useState } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { useI18n } from '../../foundation/i18n';
import { usePendingSignals } from '../../foundation/live';
import { isSignalSoundEnabled } from '../../trading';
import { notifyStrategySignals } from './notify-strategy-signals';

/** Announces new signals of Python strategies on every screen, where their sound is on. Renders nothing. */
export function StrategySignalNotices() {
  const { t } = useI18n();
  const signals = usePendingSignals();
  const [openedAt] = useState(Date.now);
  const [seenIds] = useState(() => new Set<string>());

  useEffect(() => {
    const isNew = ({ id, createdAt }: StrategySignal) =>
      Date.parse(createdAt) > openedAt && !seenIds.has(id);
    const isAudible = ({ strategyId }: StrategySignal) =>
      strategyId && isSignalSoundEnabled(strategyId);
    const unseen = signals.filter(isNew);
    for (const { id } of unseen) seenIds.add(id);
    void notifyStrategySignals(unseen.filter(isAudible), t);
  }, [signals, openedAt, seenIds, t]);
  return null;
}
