import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { saveCopilotProvider } from '../../foundation/agents';
import { saveCurrentConversation } from '../../foundation/copilot';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { loadProviderConfig, selectInstalledProvider } from './agent/agent-choice';
import { launchPortfolioImport, stopResponse } from './state/conversation';
import { CopilotContext, createCopilot } from './state/copilot';
import type { Copilot, CopilotHost } from './types';
import { CopilotPanelView } from './view/copilot-panel-view';

/** Each key triggers its action when it changes to anything but 0, also on mount. */
interface WatchlistCopilotProps extends CopilotHost {
  /** If false, the panel shows only in full screen, and its chats aren't stored. */
  renderInline?: boolean;
  /** Inserted into the composer, unsent. */
  prefillPrompt?: string;
  prefillPromptKey?: number;
  strategyIntroKey?: number;
  portfolioImportLaunchKey?: number;
  /**
   * Called once the keys have been handled. The host resets them, so that they don't trigger again
   * on the next mount.
   */
  onKeysUsed?: () => void;
}

function useKey(key: number, act: () => void): void {
  const onKey = useEffectEvent(act);
  useEffect(() => {
    if (key !== 0) onKey();
  }, [key]);
}

/** Starts the panel's timers and subscriptions on mount, and cleans up on unmount. */
function useLifetime(copilot: Copilot): void {
  useEffect(() => {
    saveCopilotProvider(copilot.agent.get().selectedProvider);
    void loadProviderConfig(copilot.agent);
    void selectInstalledProvider(copilot.agent);
    const stop = () => stopResponse(copilot);
    // Closing or reloading the window doesn't unmount components.
    window.addEventListener('pagehide', stop);
    return () => {
      window.removeEventListener('pagehide', stop);
      stop();
      for (const url of copilot.previewUrls) URL.revokeObjectURL(url);
    };
  }, [copilot]);
}

/** Saves on every change, so that nothing is lost when the user switches conversations. */
function useHistoryWriteBack({ chat }: Copilot, isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    let saved: unknown;
    function save() {
      const { conversationId, chatMessages } = chat.get();
      if (chatMessages === saved) return;
      saved = chatMessages;
      saveCurrentConversation(conversationId, chatMessages);
    }
    save();
    return chat.subscribe(save);
  }, [chat, isEnabled]);
}

/**
 * The chat with the user's agent tool. Its proposals take effect only when the user confirms them.
 */
export function WatchlistCopilot({
  renderInline = true,
  prefillPrompt,
  prefillPromptKey = 0,
  strategyIntroKey = 0,
  portfolioImportLaunchKey = 0,
  onKeysUsed,
  ...hostProps
}: WatchlistCopilotProps) {
  const { t, language } = useI18n();
  const host = { ...hostProps, t, language };
  const [copilot] = useState(() => createCopilot(host, { restoresToday: renderInline }));
  const { chat } = copilot;
  const field = useRef<HTMLTextAreaElement>(null);
  const fullScreen = useStore(chat, (state) => state.fullScreen);

  useLayoutEffect(() => copilot.host.set(host));
  useLifetime(copilot);
  useHistoryWriteBack(copilot, renderInline);

  useKey(prefillPromptKey, () => {
    if (!prefillPrompt) return;
    chat.set({ composerText: prefillPrompt });
    field.current?.focus();
    onKeysUsed?.();
  });
  useKey(strategyIntroKey, () => {
    chat.set({ strategyIntroVisible: true });
    onKeysUsed?.();
  });
  useKey(portfolioImportLaunchKey, () => launchPortfolioImport(copilot));

  if (!renderInline && !fullScreen) return null;
  return (
    <CopilotContext value={copilot}>
      <CopilotPanelView field={field} />
    </CopilotContext>
  );
}
