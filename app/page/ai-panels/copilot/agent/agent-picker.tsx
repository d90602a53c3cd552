import { Check, ChevronDown, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { AI_PROVIDER_IDS } from '../../../../shared/ai-providers';
import { agentBrandColors, AgentLogo, agentShortNames } from '../../../foundation/agents';
import { useI18n } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { Button, classNames, Popover } from '../../../foundation/ui';
import { useCopilot, useIsSending } from '../state/copilot';
import {
  effectiveProviderSelection,
  loadProviderConfig,
  saveProviderSelectionPatch,
  selectModel,
  selectProvider,
  updateAgentCli,
} from './agent-choice';

function useAgent() {
  const { agent } = useCopilot();
  const state = useStore(agent);
  const catalog = state.catalogs[state.selectedProvider];
  return { agent, ...state, catalog, effective: effectiveProviderSelection(state) };
}

function ProviderButtons() {
  const { t } = useI18n();
  const { agent, selectedProvider, catalogs, isBusyWith } = useAgent();
  const isSending = useIsSending();
  return (
    <div className="grid grid-cols-3 gap-1">
      {AI_PROVIDER_IDS.map((id) => {
        const isChosen = id === selectedProvider;
        const color = agentBrandColors[id];
        return (
          <Button
            key={id}
            tone="quiet"
            icon={<AgentLogo agent={id} size={15} />}
            title={isBusyWith.refresh ? t('copilot.loadingProviderConfig') : agentShortNames[id]}
            aria-pressed={isChosen}
            disabled={isSending}
            onClick={() => selectProvider(agent, id)}
            style={isChosen ? { background: `${color}24`, borderColor: `${color}66` } : undefined}
            className={classNames(
              'border border-transparent px-2!',
              isChosen ? 'text-ink!' : catalogs[id]?.available === false && 'opacity-50',
            )}
          >
            {agentShortNames[id]}
          </Button>
        );
      })}
    </div>
  );
}

function CliUpdateNotice() {
  const { t } = useI18n();
  const { agent, selectedProvider, catalog, isBusyWith } = useAgent();
  if (!catalog?.cli?.updateAvailable) return null;
  const values = { label: agentShortNames[selectedProvider], version: catalog.cli.latestVersion };
  return (
    <div className="space-y-2 rounded-sm border border-warn/25 bg-warn/8 p-2.5 text-sm text-warn">
      <p>{t('aiProviderConfig.cliUpdateAvailable', values)}</p>
      <Button size="small" busy={isBusyWith.update} onClick={() => void updateAgentCli(agent)}>
        {t(isBusyWith.update ? 'aiProviderConfig.cliUpdating' : 'aiProviderConfig.cliUpdateNow')}
      </Button>
    </div>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <div role="group" aria-label={title}>
    <h4 className="mb-1 text-xs font-medium text-muted">{title}</h4>
    {children}
  </div>
);

function ModelList() {
  const { t } = useI18n();
  const { agent, selectedProvider, catalog, effective, isBusyWith } = useAgent();
  if (selectedProvider === 'gemini') {
    return <p className="text-soft">{t('aiProviderConfig.appDefault')}</p>;
  }
  if (!catalog?.models.length) {
    return <p className="text-soft">{t('aiProviderConfig.noModelsCached')}</p>;
  }
  return (
    <div className="max-h-44 overflow-y-auto">
      {catalog.models.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === effective.model}
          disabled={isBusyWith.save}
          onClick={() => void selectModel(agent, id)}
          className="flex h-7 w-full items-center justify-between gap-2 rounded-xs px-2 text-soft -outline-offset-2 hover:bg-white/7 disabled:opacity-60 aria-pressed:text-ink"
        >
          <bdi className="truncate">{label || id}</bdi>
          {id === effective.model && <Check size={14} className="shrink-0 text-accent" />}
        </button>
      ))}
    </div>
  );
}

function AgentSettings() {
  const { t } = useI18n();
  const { agent, selectedProvider, effective, isBusyWith } = useAgent();
  return (
    <div className="space-y-3 p-3">
      <header className="flex items-center justify-between">
        <h3 className="font-semibold">{t('aiProviderConfig.aiSettings')}</h3>
        <Button
          size="small"
          tone="quiet"
          icon={<RefreshCw size={13} />}
          busy={isBusyWith.refresh}
          onClick={() => void loadProviderConfig(agent, true)}
        >
          {t('aiProviderConfig.refresh')}
        </Button>
      </header>
      <ProviderButtons />
      <CliUpdateNotice />
      <Section title={t('aiProviderConfig.modelLabel')}>
        <ModelList />
      </Section>
      {selectedProvider !== 'gemini' && effective.levels.length > 0 && (
        <Section title={t('aiProviderConfig.reasoningLabel')}>
          <div className="flex flex-wrap gap-1">
            {effective.levels.map(({ value, label }) => (
              <Button
                key={value}
                size="small"
                aria-pressed={value === effective.reasoningEffort}
                disabled={isBusyWith.save}
                onClick={() => void saveProviderSelectionPatch(agent, { reasoningEffort: value })}
              >
                {label || value}
              </Button>
            ))}
          </div>
        </Section>
      )}
    </div>
  );
}

/** Shows the chosen tool and model, and opens their settings. */
export function CopilotAgentButton() {
  const { t } = useI18n();
  const { selectedProvider, catalog, effective } = useAgent();
  const title = t('aiProviderConfig.aiSettings');
  const modelLabel = selectedProvider === 'gemini' ? '' : effective.modelLabel;
  return (
    <Popover
      label={title}
      className="w-73 [position-area:self-block-start_span-self-inline-end]!"
      opener={(opener) => (
        <button
          {...opener}
          type="button"
          title={title}
          aria-label={title}
          className="relative flex h-7 min-w-0 items-center gap-1.5 rounded-sm px-2 text-sm text-soft transition-colors hover:bg-white/6 aria-expanded:bg-white/8 aria-expanded:text-ink"
        >
          <AgentLogo agent={selectedProvider} size={15} />
          <span className="truncate">{modelLabel || agentShortNames[selectedProvider]}</span>
          <ChevronDown size={12} className="shrink-0 text-muted" />
          {catalog?.cli?.updateAvailable && (
            <span className="absolute end-0.5 top-0.5 size-1.5 rounded-full bg-warn" />
          )}
        </button>
      )}
    >
      {() => <AgentSettings />}
    </Popover>
  );
}

export function AgentSettingsLine() {
  const { t } = useI18n();
  const { failedAction, isBusyWith } = useAgent();
  if (!failedAction && !isBusyWith.save) return null;
  return (
    <p
      role={failedAction ? 'alert' : 'status'}
      className={classNames('px-3 pb-2 text-xs', failedAction ? 'text-loss' : 'text-gain')}
    >
      {t(failedAction ? `aiProviderConfig.failed.${failedAction}` : 'aiProviderConfig.saving')}
    </p>
  );
}
