import { Zap } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { runOnceResultText, type RunOutcome } from './run-once';
import { useIsElsewhere } from './strategy-problem';

interface RunResultProps {
  strategy: PythonStrategyMeta;
  outcome: RunOutcome;
}

export function RunResult({ strategy, outcome }: RunResultProps) {
  const { t } = useI18n();
  const isElsewhere = useIsElsewhere(strategy);
  // It works here by now.
  if (outcome.skipped === 'other-account' && !isElsewhere) return null;
  return (
    <span
      role="status"
      className={classNames(
        'flex min-w-0 items-center gap-1.5 text-sm',
        outcome.error ? 'text-loss' : 'text-soft',
      )}
    >
      <Zap size={12} aria-hidden className="shrink-0" />
      <span className="min-w-0 break-words">{runOnceResultText(outcome, t)}</span>
    </span>
  );
}
