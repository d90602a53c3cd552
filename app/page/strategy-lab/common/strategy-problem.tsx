import { TriangleAlert } from 'lucide-react';
import { NO_BARS, type PythonStrategyMeta } from '../../../shared/python-strategies';
import { BidiText, useI18n } from '../../foundation/i18n';

/** Shows what was wrong at an active strategy's latest evaluation. Renders nothing if all was well. */
export function StrategyProblem({ strategy: { problem } }: { strategy: PythonStrategyMeta }) {
  const { t } = useI18n();
  if (!problem) return null;
  return (
    <span className="flex max-w-full min-w-0 items-start gap-1.5 text-sm text-loss">
      <TriangleAlert size={13} aria-hidden className="mt-0.5 shrink-0" />
      <BidiText as="span" className="line-clamp-3 min-w-0 text-start break-words">
        {problem === NO_BARS
          ? t('strategyLab.problem.noBars')
          : t('strategyLab.problem.lastRun', { error: problem })}
      </BidiText>
    </span>
  );
}
