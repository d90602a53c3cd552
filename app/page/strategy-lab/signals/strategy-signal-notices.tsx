import { useEffect, useEffectEvent, useState } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { useI18n } from '../../foundation/i18n';
import { notifyStrategySignals } from './notify-strategy-signals';
import { createSignalInbox } from './signal-inbox';

/** Announces new signals of Python strategies on every screen, where their sound is on. Renders nothing. */
export function StrategySignalNotices() {
  const { t } = useI18n();
  const [inbox] = useState(createSignalInbox);
  const announce = useEffectEvent(
    (fresh: StrategySignal[]) => void notifyStrategySignals(fresh, t),
  );
  useEffect(() => inbox.follow((fresh) => announce(fresh)), [inbox]);
  return null;
}
