import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { loadProviderConfig, selectInstalledProvider } from './agent/agent-choice';
import { launchPortfolioImport } from './state/conversation';
import { CopilotContext, createCopilot } from './state/copilot';
import { openChat, type CopilotChats } from './state/open-chat';
import type { CopilotHost } from './types';
import { CopilotPanelView } from './view/copilot-panel-view';

/** Each key triggers its action when it changes to anything but 0, also on mount. */
interface WatchlistCopilotProps extends CopilotHost {
  chats: CopilotChats;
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

/**
 * The chat with the user's agent tool. Its proposals take effect only when the user confirms them.
 */
export function WatchlistCopilot({
  chats,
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
  const [copilot] = useState(() =>
    createCopilot(openChat(chats, renderInline ? 'rail' : 'import'), host),
  );
  const { chat, agent } = copilot;
  const field = useRef<HTMLTextAreaElement>(null);
  const fullScreen = useStore(chat, (state) => state.fullScreen);

  useLayoutEffect(() => copilot.host.set(host));
  useEffect(() => {
    void loadProviderConfig(agent);
    void selectInstalledProvider(agent);
    return () => chat.set({ fullScreen: false });
  }, [chat, agent]);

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
