/*
 * Lets the user choose an AI agent from a row of cards, and check for or install agents. Detection
 * supplies the probes, which are matched to the configured agents by id and passed to the cards.
 * The parent owns the selection; this component proposes a default after detection, until the user
 * clicks a card.
 */
import { Bot, RefreshCw, SquareTerminal } from 'lucide-react';
import { useRef } from 'react';
import type { AiProviderId } from '../../../shared/ai-providers';
import { useI18n, WrittenText } from '../../foundation/i18n';
import { useAgentDetection } from '../../foundation/onboarding';
import { Button, classNames } from '../../foundation/ui';
import { settingsAgentIds } from '../config';
import { GroupHeading } from '../view/group-heading';
import { AgentCard } from './agent-card';

interface AiAgentPickerProps {
  selected: AiProviderId;
  onSelect: (agent: AiProviderId) => void;
}

/**
 * Selects whose models are displayed, which isn't a setting itself. Defaults to an installed agent.
 */
export function AiAgentPicker({ selected, onSelect }: AiAgentPickerProps) {
  const { t } = useI18n();
  // A ref, because the detection callback needs the latest value and a change needs no render.
  const hasChosen = useRef(false);
  const { installed, isRechecking, installing, installNote, recheck, install } = useAgentDetection(
    (probes) => {
      // Detection can finish after a click, or run again on request, and must not override the
      // user's choice.
      if (hasChosen.current) return;
      const isInstalled = (id: AiProviderId) => probes.some(({ agent }) => agent === id);
      // The current selection is tried first, so it stays if installed. Otherwise the first
      // installed agent in the configured order wins, and with none installed nothing changes.
      onSelect([selected, ...settingsAgentIds].find(isInstalled) ?? selected);
    },
  );
  const title = t('settings.agents.title');
  return (
    <div role="group" aria-label={title} className="space-y-3 px-5 py-4">
      <GroupHeading
        icon={<Bot size={16} />}
        title={title}
        description={t('settings.agents.subtitle')}
      >
        <Button icon={<RefreshCw size={14} />} busy={isRechecking} onClick={() => void recheck()}>
          {t(isRechecking ? 'settings.agents.checking' : 'settings.agents.recheck')}
        </Button>
      </GroupHeading>
      <div className="grid grid-cols-[repeat(auto-fit,minmax(200px,1fr))] gap-3">
        {settingsAgentIds.map((agent) => (
          <AgentCard
            key={agent}
            agent={agent}
            probe={installed?.find((probe) => probe.agent === agent)}
            isChecking={installed === null}
            isInstalling={installing === agent}
            isSelected={selected === agent}
            onSelect={() => {
              // Set only by a click, so a default chosen by detection can still change after a
              // later check.
              hasChosen.current = true;
              onSelect(agent);
            }}
            onInstall={() => void install(agent)}
          />
        ))}
      </div>
      {installNote && (
        <p
          role={installNote.failed ? 'alert' : 'status'}
          className={classNames(
            'flex items-center gap-2 text-sm',
            installNote.failed ? 'text-loss' : 'text-soft',
          )}
        >
          <SquareTerminal size={14} className="shrink-0" />
          <WrittenText>{installNote.text}</WrittenText>
        </p>
      )}
    </div>
  );
}
