import { ArrowUp, ImageUp, Square, SquarePen } from 'lucide-react';
import { use, useEffect, useRef, type ClipboardEvent, type KeyboardEvent, type Ref } from 'react';
import { useI18n } from '../../../foundation/i18n';
import { Button, IconButton } from '../../../foundation/ui';
import { AgentSettingsLine, CopilotAgentButton } from '../agent/agent-picker';
import { attachImage, findImage } from '../state/attach-image';
import { startNewChat, stopResponse } from '../state/conversation';
import { useChat, useCopilot, useIsSending, useSymbolScope } from '../state/copilot';
import { sendCopilotMessage } from '../state/send-message';
import { PanelInputsContext } from './panel-inputs';

/**
 * The field is disabled during a reply and so loses focus. Restores it unless the user has focused
 * something else.
 */
function useFocusAfterReply(isSending: boolean): void {
  const { focusComposer } = use(PanelInputsContext);
  const wasSending = useRef(false);
  useEffect(() => {
    if (wasSending.current && !isSending && document.activeElement === document.body) {
      focusComposer();
    }
    wasSending.current = isSending;
  }, [isSending, focusComposer]);
}

export function Composer({ fieldRef }: { fieldRef: Ref<HTMLTextAreaElement> }) {
  const { t, textDir } = useI18n();
  const copilot = useCopilot();
  const { chooseImage } = use(PanelInputsContext);
  const symbol = useSymbolScope();
  const text = useChat((state) => state.composerText);
  const importMode = useChat((state) => state.importMode);
  const isConverting = useChat((state) => state.convertingImage);
  const isSending = useIsSending();
  useFocusAfterReply(isSending);

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void sendCopilotMessage(copilot);
  }

  function onPaste(event: ClipboardEvent) {
    const image = importMode && findImage(event.clipboardData.files);
    if (!image) return;
    event.preventDefault();
    void attachImage(copilot, image);
  }

  const placeholder = importMode
    ? t('copilot.import.placeholder')
    : t('copilot.askPlaceholder', { symbol });
  return (
    <div className="shrink-0 px-3 pb-2">
      <div className="@container rounded-md border border-line-strong bg-raised transition-colors has-[textarea:focus]:border-white/25">
        <textarea
          ref={fieldRef}
          rows={3}
          dir={text ? 'auto' : textDir}
          aria-label={placeholder}
          placeholder={placeholder}
          value={text}
          disabled={isSending}
          onChange={(event) => copilot.chat.set({ composerText: event.target.value })}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          className="block w-full resize-none px-3 pt-2.5 outline-none placeholder:text-muted disabled:opacity-50"
        />
        <div className="flex items-center gap-0.5 p-1.5">
          <IconButton label={t('copilot.newChat')} onClick={() => startNewChat(copilot)}>
            <SquarePen size={15} />
          </IconButton>
          <CopilotAgentButton />
          {importMode && (
            <Button
              size="small"
              tone="quiet"
              icon={<ImageUp size={14} />}
              title={t('copilot.import.uploadScreenshot')}
              busy={isConverting}
              disabled={isSending}
              onClick={chooseImage}
            >
              <span className="@max-sm:sr-only">{t('copilot.import.uploadScreenshot')}</span>
            </Button>
          )}
          {isSending ? (
            <Button
              icon={<Square size={11} fill="currentColor" />}
              // The second click of a double click on Send hits this button.
              onClick={(event) => event.detail < 2 && stopResponse(copilot)}
              className="ms-auto"
            >
              {t('common.stop')}
            </Button>
          ) : (
            <IconButton
              tone="primary"
              label={t('common.send')}
              disabled={!text.trim() || isConverting}
              onClick={() => void sendCopilotMessage(copilot)}
              className="ms-auto rounded-full!"
            >
              <ArrowUp size={16} />
            </IconButton>
          )}
        </div>
        <AgentSettingsLine />
      </div>
      <p className="mt-1.5 text-center text-xs text-muted">{t('copilot.disclaimer')}</p>
    </div>
  );
}
