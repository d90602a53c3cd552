import { Check } from 'lucide-react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import { classNames } from '../../../foundation/ui';

const briefingPhaseSteps = [
  { phases: ['queued'], label: 'Queued' },
  { phases: ['fetching_filing'], label: 'Reading latest 10-Q from EDGAR' },
  { phases: ['preparing', 'preparing_prompt'], label: 'Preparing prompt' },
  { phases: ['running_ai'], label: 'Running AI provider' },
  { phases: ['persisting'], label: 'Saving briefing' },
  { phases: ['done'], label: 'Done' },
];

const progressLines: Record<AiProviderId, string> = {
  claude: 'Running Claude Code analysis (this can take a couple of minutes)…',
  codex: 'Running Codex web research…',
  gemini: 'Running Gemini analysis…',
};

export function BriefingProgress(props: { provider: AiProviderId; phase: string | null }) {
  const activeIndex =
    props.phase === 'done'
      ? briefingPhaseSteps.length
      : briefingPhaseSteps.findIndex(({ phases }) => phases.includes(props.phase ?? ''));
  return (
    <div role="status" className="rounded-sm border border-line bg-raised p-4">
      <p className="text-soft">{progressLines[props.provider]}</p>
      <ol className="mt-3 flex flex-col gap-1.5">
        {briefingPhaseSteps.map(({ label }, index) => (
          <li
            key={label}
            aria-current={index === activeIndex ? 'step' : undefined}
            className={classNames(
              'flex items-center gap-2',
              index <= activeIndex ? 'font-semibold' : 'text-muted',
            )}
          >
            <span className="grid size-4 place-items-center">
              {index < activeIndex && <Check size={14} className="text-gain" />}
              {index === activeIndex && (
                <span className="size-2 animate-pulse rounded-full bg-warn" />
              )}
              {index > activeIndex && <span className="size-1 rounded-full bg-dim" />}
            </span>
            {label}
          </li>
        ))}
      </ol>
    </div>
  );
}
