import { Download, RefreshCw } from 'lucide-react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import { agentDisplayNames, AgentLogo } from '../../../foundation/agents';
import { useI18n } from '../../../foundation/i18n';
import { useAgentDetection } from '../../../foundation/onboarding';
import { Badge, Button } from '../../../foundation/ui';

interface AgentInstallCardProps {
  agent: AiProviderId;
  /** Sends the unanswered message again. */
  onRetry: () => void;
  retryDisabled: boolean;
}

/** Offers to install a missing agent tool, and polls until it is installed. */
export function AgentInstallCard({ agent, onRetry, retryDisabled }: AgentInstallCardProps) {
  const { t } = useI18n();
  const { installed, isRechecking, installing, installNote, recheck, install } =
    useAgentDetection();
  const isInstalled = installed?.some((probe) => probe.agent === agent) ?? false;
  const isInstalling = installing === agent;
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
              onClick={() => void install(agent)}
            >
              {isInstalling
                ? t('copilot.install.installing')
                : t('copilot.install.cta', { agent: name })}
            </Button>
            <Button
              icon={<RefreshCw size={14} />}
              busy={isRechecking}
              onClick={() => void recheck()}
            >
              {t(isRechecking ? 'copilot.install.checking' : 'copilot.install.recheck')}
            </Button>
          </div>
          {installNote && (
            <p role="status" className="text-sm text-muted">
              {installNote.text}
            </p>
          )}
        </>
      )}
    </section>
  );
}
