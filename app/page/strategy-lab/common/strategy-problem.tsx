import { TriangleAlert } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { BidiText, translateCodedText, useI18n } from '../../foundation/i18n';

/** Shows what is wrong with a strategy. Renders nothing if all is well. */
export function StrategyProblem({ strategy: { problem } }: { strategy: PythonStrategyMeta }) {
  const { t } = useI18n();
  if (!problem) return null;
  return (
    <span className="flex max-w-full min-w-0 items-start gap-1.5 text-sm text-loss">
      <TriangleAlert size={13} aria-hidden className="mt-0.5 shrink-0" />
      <BidiText as="span" className="line-clamp-3 min-w-0 text-start break-words">
        {translateCodedText(t, problem)}
      </BidiText>
    </span>
  );
}
