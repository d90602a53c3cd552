import { Check, SquareTerminal } from 'lucide-react';
import { useId } from 'react';
import { AgentLogo } from '../../foundation/agents';
import { useI18n } from '../../foundation/i18n';
import type { AiAgentId, OnboardingState } from '../../foundation/onboarding';
import { Button, classNames, StatusDot } from '../../foundation/ui';
import { choiceCardClasses } from '../frame/choice-card';

const looks = {
  checking: { status: 'statusChecking', action: 'ctaChecking', icon: null },
  missing: {
    status: 'statusNotDetected',
    action: 'ctaInstall',
    icon: <SquareTerminal size={15} />,
  },
  available: { status: 'statusDetected', action: 'ctaConnect', icon: null },
  selected: { status: 'statusDetected', action: 'ctaConnected', icon: <Check size={15} /> },
} as const;

type AgentCardState = keyof typeof looks;

export function agentCardState(
  agents: OnboardingState['agents'],
  agent: AiAgentId,
): AgentCardState {
  const { status } = agents[agent];
  if (status === 'idle' || status === 'verifying') return 'checking';
  if (status !== 'ok') return 'missing';
  return agents.selected === agent ? 'selected' : 'available';
}

interface AgentCardProps {
  agent: AiAgentId;
  state: AgentCardState;
  onSelect: () => void;
  onInstall: () => void;
}

export function AgentCard({ agent, state, onSelect, onInstall }: AgentCardProps) {
  const { t } = useI18n();
  const nameId = useId();
  const { status, action, icon } = looks[state];
  const isDetected = state === 'available' || state === 'selected';
  return (
    <div role="group" aria-labelledby={nameId} className={choiceCardClasses(state === 'selected')}>
      <AgentLogo agent={agent} size={58} />
      <h2 id={nameId} className="text-xl font-semibold">
        {t(`onboarding.ai.agents.${agent}.name`)}
      </h2>
      <p
        className={classNames(
          '-mt-1.5 flex items-center gap-2 text-sm',
          isDetected ? 'text-accent' : 'text-muted',
        )}
      >
        <StatusDot tone={isDetected ? 'accent' : 'closed'} />
        {t(`onboarding.ai.${status}`)}
      </p>
      <p className="mb-1 flex-1 text-soft">{t(`onboarding.ai.agents.${agent}.desc`)}</p>
      <Button
        tone={state === 'selected' ? 'primary' : 'plain'}
        icon={icon}
        busy={state === 'checking'}
        onClick={isDetected ? onSelect : onInstall}
        // A detected agent's button covers its whole card.
        className={classNames('w-full', isDetected && 'after:absolute after:inset-0')}
      >
        {t(`onboarding.ai.${action}`)}
      </Button>
    </div>
  );
}
