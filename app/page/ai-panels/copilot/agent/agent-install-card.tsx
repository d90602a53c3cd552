import { Download, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import { agentDisplayNames, AgentLogo } from '../../../foundation/agents';
import { requestErrorMessage } from '../../../foundation/api';
import { useI18n } from '../../../foundation/i18n';
import {
  AGENT_RECHECK_DELAYS_MS,
  fetchOnboardingAgents,
  postAgentInstall,
} from '../../../foundation/onboarding';
import { Badge, Button } from '../../../foundation/ui';

/** A failed check counts as "not installed"; the next one tries again. */
function isAgentInstalled(agent: AiProviderId): Promise<boolean> {
  return fetchOnboardingAgents().then(
    ({ agents }) => agents.some((probe) => probe.agent === agent && probe.status === 'ok'),
    () => false,
  );
}

function useAgentInstall(agent: AiProviderId) {
  const { t } = useI18n();
  const [isInstalling, setIsInstalling] = useState(false);
  const [isChecking, setIsChecking] = useState(false);
  const [isInstalled, setIsInstalled] = useState(false);
  const [installerRuns, setInstallerRuns] = useState(0);
  const [note, setNote] = useState<string | null>(null);

  useEffect(() => {
    if (installerRuns === 0 || isInstalled) return;
    const check = () => void isAgentInstalled(agent).then((found) => found && setIsInstalled(true));
    const timers = AGENT_RECHECK_DELAYS_MS.map((delayMs) => setTimeout(check, delayMs));
    return () => timers.forEach(clearTimeout);
  }, [agent, installerRuns, isInstalled]);

  async function install() {
    setIsInstalling(true);
    setNote(null);
    try {
      await postAgentInstall(agent);
      setNote(t('copilot.install.started'));
      setInstallerRuns((runs) => runs + 1);
    } catch (error) {
      setNote(requestErrorMessage(error, t('copilot.install.error')));
    }
    setIsInstalling(false);
  }

  async function recheck() {
    setIsChecking(true);
    if (await isAgentInstalled(agent)) setIsInstalled(true);
    setIsChecking(false);
  }

  return { isInstalling, isChecking, isInstalled, note, install, recheck };
}

interface AgentInstallCardProps {
  agent: AiProviderId;
  /** Sends the unanswered message again. */
  onRetry: () => void;
  retryDisabled: boolean;
}

/** Offers to install a missing agent tool, and polls until it is installed. */
export function AgentInstallCard({ agent, onRetry, retryDisabled }: AgentInstallCardProps) {
  const { t } = useI18n();
  const { isInstalling, isChecking, isInstalled, note, install, recheck } = useAgentInstall(agent);
  const name = agentDisplayNames[agent];
  return (
    <section className="space-y-3 rounded-md border border-warn/25 bg-warn/6 p-3">
      <header className="flex items-center gap-3">
        <AgentLogo agent={agent} size={24} />
        <h3 className="flex-1 font-semibold">{name}</h3>
        <Badge tone={isInstalled ? 'gain' : 'warn'}>
          {t(isInstalled ? 'copilot.install.installedTitle' : 'copilot.install.notInstalled')}
        </Badge>
      </header>
      {isInstalled ? (
        <Button
          tone="primary"
          icon={<RefreshCw size={14} />}
          disabled={retryDisabled}
          onClick={onRetry}
        >
          {t('copilot.install.retry')}
        </Button>
      ) : (
        <>
          <div className="flex flex-wrap gap-2">
            <Button
              tone="primary"
              icon={<Download size={14} />}
              busy={isInstalling}
              onClick={() => void install()}
            >
              {isInstalling
                ? t('copilot.install.installing')
                : t('copilot.install.cta', { agent: name })}
            </Button>
            <Button icon={<RefreshCw size={14} />} busy={isChecking} onClick={() => void recheck()}>
              {t(isChecking ? 'copilot.install.checking' : 'copilot.install.recheck')}
            </Button>
          </div>
          {note && (
            <p role="status" className="text-sm text-muted">
              {note}
            </p>
          )}
        </>
      )}
    </section>
  );
}
