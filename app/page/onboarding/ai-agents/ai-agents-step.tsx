import { RefreshCw, Settings, ShieldCheck } from 'lucide-react';
import { useTransition } from 'react';
import { agentShortNames, saveAiAuthoringProvider } from '../../foundation/agents';
import { detectTextDirection, useI18n } from '../../foundation/i18n';
import {
  aiAgentIds,
  updateOnboardingState,
  useOnboardingState,
  type AiAgentId,
} from '../../foundation/onboarding';
import { Button, Dialog } from '../../foundation/ui';
import { Footnote, ForwardButton, StepColumn, StepHeading, TrustNote } from '../frame/step-parts';
import { continueFrom, trackOnboardingAction } from '../track-action';
import { AgentCard, agentCardState } from './agent-card';
import { recheckAgents, useAgentSetup } from './use-agent-setup';

function selectAgent(agent: AiAgentId): void {
  updateOnboardingState(({ agents }) => ({ agents: { ...agents, selected: agent } }));
  saveAiAuthoringProvider(agent);
  trackOnboardingAction('select_ai_agent', 'ai', { ai_agent: agent });
}

function InstallNote({ agent }: { agent: AiAgentId }) {
  const { t } = useI18n();
  const [isChecking, startCheck] = useTransition();
  return (
    <div
      role="status"
      className="flex items-center gap-4 rounded-md border border-info/25 bg-info/7 px-4 py-2.5 text-start text-sm"
    >
      <div>
        <p className="text-base font-medium">{t('onboarding.ai.installStartedTitle')}</p>
        <p className="text-soft">
          {t(`onboarding.ai.installStartedBody${agentShortNames[agent]}`)}
        </p>
      </div>
      <Button
        icon={<RefreshCw size={14} />}
        busy={isChecking}
        onClick={() => startCheck(recheckAgents)}
      >
        {t('onboarding.ai.recheckAgents')}
      </Button>
    </div>
  );
}

export function AiAgentsStep() {
  const { t } = useI18n();
  const { agents } = useOnboardingState();
  const setup = useAgentSetup();
  const states = aiAgentIds.map((agent) => agentCardState(agents, agent));
  const isChecking = states.includes('checking');
  const hasNone = states.every((state) => state === 'missing');

  function moveOn(): void {
    saveAiAuthoringProvider(agents.selected);
    continueFrom('ai');
  }

  return (
    <>
      <StepColumn className="max-w-[60rem]">
        <StepHeading
          lead={t('onboarding.ai.headlineLead')}
          accent={t('onboarding.ai.headlineBrand')}
          lines={[
            t('onboarding.ai.subheadLine1'),
            t(`onboarding.ai.${hasNone ? 'installOptional' : 'subheadLine2'}`),
          ]}
        />
        <div className="grid w-full gap-4 sm:grid-cols-3">
          {aiAgentIds.map((agent) => (
            <AgentCard
              key={agent}
              agent={agent}
              state={agent === setup.installing ? 'checking' : agentCardState(agents, agent)}
              onSelect={() => selectAgent(agent)}
              onInstall={() => void setup.install(agent)}
            />
          ))}
        </div>
        {setup.installStarted && <InstallNote agent={setup.installStarted} />}
        <TrustNote
          icon={ShieldCheck}
          title={t('onboarding.ai.trustTitle')}
          body={t('onboarding.ai.trustBody')}
        />
        <ForwardButton disabled={isChecking} onClick={moveOn}>
          {t('onboarding.ai.continue')}
        </ForwardButton>
        <Footnote icon={Settings}>{t('onboarding.ai.footnote')}</Footnote>
      </StepColumn>
      {setup.installError && (
        <Dialog
          title={t('onboarding.ai.agentInstallError')}
          closeLabel={t('onboarding.ai.closeInstallError')}
          onClose={setup.dismissInstallError}
        >
          <p role="alert" dir={detectTextDirection(setup.installError)} className="text-soft">
            {setup.installError}
          </p>
        </Dialog>
      )}
    </>
  );
}
