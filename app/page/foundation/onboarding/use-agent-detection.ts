/*
 * Keeps a list of the usable agent tools for the component that mounts it. Mounting, a manual
 * recheck and timers after an installer start all go through one detection function, which
 * replaces the shared list. The first result, even a failed one, is reported once to the caller's
 * callback.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { AiProviderId } from '../../../shared/ai-providers';
import type { AgentProbe } from '../../../shared/onboarding';
import { requestErrorText } from '../api';
import { translateCodedText, useI18n } from '../i18n';
import { AGENT_RECHECK_DELAYS_MS, fetchOnboardingAgents, postAgentInstall } from './api';

/** Detects the agent tools while mounted, and opens their installers. */
export function useAgentDetection(onFirstDetection?: (installed: AgentProbe[]) => void) {
  const { t } = useI18n();
  /** Null until the first detection has finished. */
  const [installed, setInstalled] = useState<AgentProbe[] | null>(null);
  const [isRechecking, setIsRechecking] = useState(false);
  const [installing, setInstalling] = useState<AiProviderId | null>(null);
  const [installerRuns, setInstallerRuns] = useState(0);
  const [installNote, setInstallNote] = useState<{ text: string; failed: boolean } | null>(null);

  /** A failed detection keeps the previous result. */
  function detectAgents(): Promise<void> {
    // The filter leaves only agents with status "ok". If the very first fetch fails, null becomes
    // an empty list, so waiting ends and the first detection is still reported.
    return fetchOnboardingAgents().then(
      ({ agents }) => setInstalled(agents.filter(({ status }) => status === 'ok')),
      () => setInstalled((known) => known ?? []),
    );
  }

  useEffect(() => void detectAgents(), []);

  const isDetected = installed !== null;
  // An effect event reads the latest callback and list without being a dependency, so a new
  // callback on a later render doesn't report again.
  const reportFirstDetection = useEffectEvent(() => onFirstDetection?.(installed ?? []));
  useEffect(() => {
    if (isDetected) reportFirstDetection();
  }, [isDetected]);

  useEffect(() => {
    // A counter instead of a flag: each successful start changes it, so the cleanup drops the
    // pending timers and a full new series of rechecks begins.
    if (installerRuns === 0) return;
    const timers = AGENT_RECHECK_DELAYS_MS.map((ms) => setTimeout(() => void detectAgents(), ms));
    return () => timers.forEach(clearTimeout);
  }, [installerRuns]);

  async function recheck(): Promise<void> {
    setIsRechecking(true);
    // A failed fetch is handled inside `detectAgents`, so the flag is cleared then too.
    await detectAgents();
    setIsRechecking(false);
  }

  async function install(agent: AiProviderId): Promise<void> {
    setInstalling(agent);
    setInstallNote(null);
    try {
      await postAgentInstall(agent);
      setInstallNote({ text: t('settings.agents.installStarted'), failed: false });
      setInstallerRuns((runs) => runs + 1);
    } catch (error) {
      const text = translateCodedText(
        t,
        requestErrorText(error, t('settings.agents.installError')),
      );
      setInstallNote({ text, failed: true });
    }
    setInstalling(null);
  }

  return { installed, isRechecking, installing, installNote, recheck, install };
}
