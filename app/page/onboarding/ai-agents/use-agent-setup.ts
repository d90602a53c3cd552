import { useEffect, useEffectEvent, useState } from 'react';
import { requestErrorText } from '../../foundation/api';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import {
  AGENT_RECHECK_DELAYS_MS,
  aiAgentIds,
  applyAgentProbe,
  fetchOnboardingAgents,
  postAgentInstall,
  setAgentStatus,
  type AiAgentId,
} from '../../foundation/onboarding';

/** The cards keep their state until the reply, and also if the request fails. */
export async function recheckAgents(): Promise<void> {
  const reply = await fetchOnboardingAgents().catch(() => null);
  if (reply) applyAgentProbe(reply.agents);
}

/** Detects the agent tools when the step is shown, and opens their installers. */
export function useAgentSetup() {
  const { t } = useI18n();
  const [installing, setInstalling] = useState<AiAgentId | null>(null);
  const [installStarted, setInstallStarted] = useState<AiAgentId | null>(null);
  const [installError, setInstallError] = useState('');

  const failAll = useEffectEvent((failure: unknown) => {
    const error = translateCodedText(
      t,
      requestErrorText(failure, t('onboarding.ai.agentProbeError')),
    );
    for (const agent of aiAgentIds) setAgentStatus(agent, 'hard_fail', { error });
  });

  useEffect(() => {
    let isShown = true;
    for (const agent of aiAgentIds) setAgentStatus(agent, 'verifying');
    fetchOnboardingAgents().then(
      ({ agents }) => isShown && applyAgentProbe(agents),
      (failure: unknown) => isShown && failAll(failure),
    );
    return () => void (isShown = false);
  }, []);

  async function install(agent: AiAgentId): Promise<void> {
    setInstalling(agent);
    try {
      await postAgentInstall(agent);
      setInstallStarted(agent);
      // Not cleared on unmount: the user may continue while the installer runs.
      for (const delayMs of AGENT_RECHECK_DELAYS_MS)
        setTimeout(() => void recheckAgents(), delayMs);
    } catch (failure) {
      setInstallError(
        translateCodedText(t, requestErrorText(failure, t('onboarding.ai.agentInstallError'))),
      );
    } finally {
      setInstalling(null);
    }
  }

  const dismissInstallError = () => setInstallError('');
  return { installing, installStarted, installError, install, dismissInstallError };
}
