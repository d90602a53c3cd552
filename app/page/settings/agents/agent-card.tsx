/*
 * Shows one AI agent as a selectable card with its installation status. The card holds no state:
 * the parent passes in the probe and the flags, and both clicks go back to it through callbacks. A
 * probe means the agent is installed, so its version takes the place of the "Install" button.
 */
import { Check, SquareTerminal } from 'lucide-react';
import type { AiProviderId } from '../../../shared/ai-providers';
import type { AgentProbe } from '../../../shared/onboarding';
import { AgentLogo } from '../../foundation/agents';
import { useI18n } from '../../foundation/i18n';
import { Button, classNames, StatusDot, toneText } from '../../foundation/ui';

/**
 * The keys are also the last part of the translation keys for the status text, so renaming one
 * means renaming its translation.
 */
const statusTones = { checking: 'neutral', detected: 'accent', notDetected: 'closed' } as const;

interface AgentCardProps {
  agent: AiProviderId;
  /** Undefined unless the agent is installed. */
  probe: AgentProbe | undefined;
  /**
   * Also disables "Install", since the agent may turn out to be present.
   */
  isChecking: boolean;
  isInstalling: boolean;
  isSelected: boolean;
  onSelect: () => void;
  onInstall: () => void;
}

export function AgentCard(props: AgentCardProps) {
  const { agent, probe, isChecking, isInstalling, isSelected, onSelect, onInstall } = props;
  const { t } = useI18n();
  // A running check or installation wins over the probe. An agent being installed has no probe
  // yet, and would otherwise read as not detected.
  const status = isChecking || isInstalling ? 'checking' : probe ? 'detected' : 'notDetected';
  const tone = statusTones[status];
  // `relative` makes this element the frame for the select button's `after:inset-0` layer.
  // "Install" is `relative` too, which lifts it above that layer and keeps it clickable.
  return (
    <div
      className={classNames(
        'relative flex flex-col items-start gap-2 rounded-md border p-3 transition-colors',
        isSelected
          ? 'border-violet/70 bg-violet/8'
          : 'border-line-strong bg-page hover:border-white/20',
      )}
    >
      {/* Covers the whole card, except for "Install". */}
      <button
        type="button"
        aria-pressed={isSelected}
        onClick={onSelect}
        className="flex w-full items-center gap-3 rounded-xs text-start after:absolute after:inset-0"
      >
        <span aria-hidden>
          <AgentLogo agent={agent} size={32} />
        </span>
        <span className="flex-1">
          <span className="block font-semibold">{t(`settings.agents.${agent}.name`)}</span>
          <span className={classNames('flex items-center gap-2 ps-1 text-sm', toneText[tone])}>
            <StatusDot tone={tone} />
            {t(`settings.agents.${status}`)}
          </span>
        </span>
        {isSelected && <Check size={14} className="text-violet" />}
      </button>
      <p className="flex-1 text-sm text-muted">{t(`settings.agents.${agent}.desc`)}</p>
      {probe ? (
        <p className="figure max-w-full truncate font-mono text-xs text-muted">{probe.version}</p>
      ) : (
        <Button
          size="small"
          icon={<SquareTerminal size={14} />}
          busy={isInstalling}
          disabled={isChecking}
          onClick={onInstall}
          className="relative"
        >
          {t(isInstalling ? 'settings.agents.installing' : 'settings.agents.install')}
        </Button>
      )}
    </div>
  );
}
